/**
 * The map of where somebody was, a page of its own in a frame of the conversation. It draws what `MapPoints` tell it, and
 * says "geo_ready" and "geo_anyClick". Its address says what lies below the points: `tiles` is the address of pictures with
 * {z}, {x} and {y}; without one the map has a plain ground.
 */
import { circleMarker, control, GridLayer, latLngBounds, layerGroup, map, polyline, tileLayer } from "leaflet";

export interface MapPoints {
  name: "orvaneGeoCoords";
  coords: { coords: [latitude: number, longitude: number]; title: string }[];
}

/** More titles would hide each other; they show when the pointer comes near. */
const mostTitles = 8;
/** A telephone may tell of each minute of a month: of so many places one sees as much as of all. */
const mostPlaces = 2000;

const settings = new URLSearchParams(location.hash.slice(1));
document.body.className = settings.get("theme") ?? "light";

/** Squares that move with the map. */
const Ground = GridLayer.extend({
  createTile() {
    const square = document.createElement("div");
    square.className = "ground";
    return square;
  },
}) as new () => GridLayer;

const view = map(document.body, { attributionControl: false, zoomControl: true }).setView([30, 10], 1);
const tiles = settings.get("tiles") ?? "";
/** There is no value for any other name, and for an address with one the map would not come up at all. */
const hasOtherNames = /\{(?!([xyzsr]|-y)\})/.test(tiles);
(tiles && !hasOtherNames ? tileLayer(tiles, { maxZoom: 19 }) : new Ground()).addTo(view);
control.scale({ imperial: false }).addTo(view);
const drawn = layerGroup().addTo(view);

function draw(all: MapPoints["coords"]): void {
  drawn.clearLayers();
  if (!all.length) return;
  const step = Math.ceil(all.length / mostPlaces);
  const points = all.filter((_, index) => (all.length - 1 - index) % step === 0);
  const places = points.map(({ coords }) => coords);
  drawn.addLayer(polyline(places, { className: "track" }));
  for (const [index, { coords, title }] of points.entries()) {
    const isLast = index === points.length - 1;
    const isTitled = isLast || points.length <= mostTitles;
    const marker = circleMarker(coords, { radius: isLast ? 9 : 6, className: isLast ? "last place" : "place" });
    // As text: the title comes from outside.
    const label = document.createElement("span");
    label.textContent = title;
    drawn.addLayer(marker.bindTooltip(label, { permanent: isTitled, direction: "top", offset: [0, -8] }));
  }
  view.fitBounds(latLngBounds(places).pad(0.2), { maxZoom: 16, animate: false });
}

addEventListener("message", ({ source, data }: MessageEvent<MapPoints>) => {
  if (source === parent && data?.name === "orvaneGeoCoords") draw(data.coords);
});
addEventListener("pointerdown", () => parent.postMessage("geo_anyClick", "*"), true);
new ResizeObserver(() => view.invalidateSize()).observe(document.body);
parent.postMessage("geo_ready", "*");
