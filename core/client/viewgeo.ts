/**
 * The map of a user's positions, a separate page in a frame of the conversation. It draws the `MapPoints` that it
 * receives, and sends "geo_ready" and "geo_anyClick". The URL's `tiles` parameter is the address of the map images,
 * with {z}, {x} and {y}; without it, the map has a plain background.
 */
import { circleMarker, control, GridLayer, latLngBounds, layerGroup, map, polyline, tileLayer } from "leaflet";

export interface MapPoints {
  name: "orvaneGeoCoords";
  coords: { coords: [latitude: number, longitude: number]; title: string }[];
}

/** With more points, the titles would overlap, so they are only shown on hover. */
const maxTitles = 8;
/**
 * Phones may report a position every minute for a month. More points than this slow the map down and show nothing new.
 */
const maxPoints = 2000;

const settings = new URLSearchParams(location.hash.slice(1));
document.body.className = settings.get("theme") ?? "light";

/** The plain background: a grid that moves with the map. */
const PlainBackground = GridLayer.extend({
  createTile() {
    const tile = document.createElement("div");
    tile.className = "ground";
    return tile;
  },
}) as new () => GridLayer;

const view = map(document.body, { attributionControl: false, zoomControl: true }).setView([30, 10], 1);
const tiles = settings.get("tiles") ?? "";
/** Leaflet has no values for other placeholders, and would throw an error instead of showing the map. */
const hasUnknownPlaceholder = /\{(?!([xyzsr]|-y)\})/.test(tiles);
(tiles && !hasUnknownPlaceholder ? tileLayer(tiles, { maxZoom: 19 }) : new PlainBackground()).addTo(view);
control.scale({ imperial: false }).addTo(view);
const drawn = layerGroup().addTo(view);

function draw(all: MapPoints["coords"]): void {
  drawn.clearLayers();
  if (!all.length) return;
  const step = Math.ceil(all.length / maxPoints);
  const points = all.filter((_, index) => (all.length - 1 - index) % step === 0);
  const positions = points.map(({ coords }) => coords);
  drawn.addLayer(polyline(positions, { className: "track" }));
  for (const [index, { coords, title }] of points.entries()) {
    const isLast = index === points.length - 1;
    const isTitled = isLast || points.length <= maxTitles;
    const marker = circleMarker(coords, { radius: isLast ? 9 : 6, className: isLast ? "last place" : "place" });
    // Set as text, because the title comes from another client.
    const label = document.createElement("span");
    label.textContent = title;
    drawn.addLayer(marker.bindTooltip(label, { permanent: isTitled, direction: "top", offset: [0, -8] }));
  }
  view.fitBounds(latLngBounds(positions).pad(0.2), { maxZoom: 16, animate: false });
}

addEventListener("message", ({ source, data }: MessageEvent<MapPoints>) => {
  if (source === parent && data?.name === "orvaneGeoCoords") draw(data.coords);
});
addEventListener("pointerdown", () => parent.postMessage("geo_anyClick", "*"), true);
new ResizeObserver(() => view.invalidateSize()).observe(document.body);
parent.postMessage("geo_ready", "*");
