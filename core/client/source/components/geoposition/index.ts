import "@vaadin/select";
import { html, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { MapPoints } from "../../../viewgeo.ts";
import { strips } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toolButton } from "../../ui/elements.ts";
import { closeMenu } from "../../ui/overlays.ts";
import { resizer } from "../../ui/resizer.ts";
import { text } from "../../ui/texts.ts";
import { periods } from "./periods.ts";

const minHeight = 190;
const { ALL, ANDROID, IOS } = CMD.ClientType;

interface Choice {
  value: string;
  label: string;
}

/** Shows above the messages a map of where the dialog's partner has been. */
export function geopositionPanel(root: RootScope): { open(dialog: OpenDialog): void } {
  let opened: { dialog: OpenDialog; frame: HTMLIFrameElement; end: AbortController } | undefined;
  let height = 0;
  let application: string = ALL;
  let period = 1;
  let isEmpty = false;
  let applications: Choice[] = [];
  let periodChoices: Choice[] = [];

  function open(dialog: OpenDialog): void {
    if (opened) return;
    const frame = document.createElement("iframe");
    frame.id = "geoIframe";
    frame.title = text("map.locate");
    const theme = document.body.classList.contains("dark") ? "dark" : "light";
    frame.src = `viewgeo.html#${new URLSearchParams({ theme, tiles: ovConst.ClientSettings.MapTiles })}`;
    const end = new AbortController();
    const { signal } = end;
    opened = { dialog, frame, end };
    // Not rebuilt with each drawing: new items would take the focus from an open list.
    applications = [
      { value: ALL, label: text("map.allApplications") },
      { value: ANDROID, label: "Android" },
      { value: IOS, label: "iOS" },
    ];
    periodChoices = periods.map(([label], index) => ({ value: String(index), label: text(label) }));
    isEmpty = false;
    height ||= Math.max(minHeight, Math.round(innerHeight / 3));
    addEventListener("message", ({ source, data }) => source === frame.contentWindow && onMapMessage(data), { signal });
    root.$on("fillChatFrame", () => root.GetChatTypeID() !== dialog.id && close(), { signal });
    root.$on("hideChatFrame", close, { signal });
    root.hotKeyDispatcher.addPreset(frame.id, [{ key: ovConst.keyCodes.esc, func: close, lockPrev: true }], document);
    strips.changed();
  }

  function onMapMessage(data: unknown): void {
    if (data === "geo_ready") refresh();
    if (data !== "geo_anyClick") return;
    closeMenu();
    // Otherwise the map's frame keeps the focus, and with it the typed text and the window's shortcuts.
    root.$broadcast("focusToEnterChat");
  }

  function close(): void {
    if (!opened) return;
    opened.end.abort();
    root.hotKeyDispatcher.removePreset(opened.frame.id);
    opened = undefined;
    strips.changed();
  }

  function refresh(): void {
    const requested = opened;
    if (!requested) return;
    const { number } = requested.dialog;
    const [from, to] = (periods[period] ?? periods[1])![1](new Date()).map((time) => ovService.utcTime(time, true));
    const selection = `${application} ${period}`;
    root.SendCMDToServer([CMD.cs_get_user_gps_position, ovConst.SessionID, number]);
    root.SendCMDToServer([
      CMD.cs_get_user_gps_history,
      ovConst.SessionID,
      number,
      from ?? "",
      to ?? "",
      application,
      ({ Data }) => {
        // By now, the map may show another person or period.
        if (opened !== requested || selection !== `${application} ${period}`) return;
        const coords = Data.flatMap(({ Latitude = Number.NaN, Longitude = Number.NaN, dtUTC }): MapPoints["coords"] => {
          // With coordinates outside these ranges, the map would never stop drawing.
          const isPlace = Math.abs(Latitude) <= 90 && Math.abs(Longitude) <= 180;
          const title = ovService.utcTime(dtUTC, false, "dd.mm.yyyy hh:nn");
          return isPlace ? [{ coords: [Latitude, Longitude], title }] : [];
        });
        isEmpty = !coords.length;
        strips.changed();
        const points: MapPoints = { name: "orvaneGeoCoords", coords };
        requested.frame.contentWindow?.postMessage(points, "*");
      },
    ]);
  }

  function choice(id: string, label: string, items: Choice[], value: string, choose: (value: string) => void) {
    return html`<vaadin-select
      id=${id}
      accessible-name=${label}
      .items=${items}
      .value=${value}
      @change=${({ currentTarget }: Event) => {
        choose((currentTarget as HTMLSelectElement).value);
        refresh();
      }}
    ></vaadin-select>`;
  }

  function draw(): TemplateResult {
    return html`<div id="googleMapsContainer" style="height: ${height}px">
        ${opened?.frame}
        <span class="ov-map-empty" ?hidden=${!isEmpty}>${text("map.empty")}</span>
      </div>
      <p class="ov-map-hint" ?hidden=${Boolean(ovConst.ClientSettings.MapTiles)}>${text("map.noPictures")}</p>
      <div class="ov-map-foot">
        ${choice("geoClientType", text("map.application"), applications, application, (value) => {
          application = value;
        })}
        ${choice("geoTimeLine", text("map.period"), periodChoices, String(period), (value) => {
          period = Number(value);
        })}
        ${toolButton({ icon: "refresh", label: text("refresh"), run: refresh })}
        ${toolButton({ icon: "times", label: text("close"), run: close })}
      </div>
      ${resizer({
        id: "mapsResizer",
        axis: "y",
        label: text("map.resize"),
        sized: () => document.getElementById("googleMapsContainer"),
        resize(wanted) {
          height = Math.max(minHeight, Math.min(wanted, innerHeight - 330));
          strips.changed();
        },
      })}`;
  }

  strips.add({ id: "geopositionWrapper", group: "above", order: 5, fits: () => opened !== undefined, draw });
  return { open };
}
