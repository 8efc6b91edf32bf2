import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { addPosition } from "../../demo/positions.ts";
import { startServer } from "../../demo/server.ts";
import { startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { BORIS, holds, OLENA, open } from "./fixtures/talk.ts";

test("shows only the position of the open dialog's partner on the map", async () => {
  await using server = await startServer();
  for (const login of ["boris", "olena"]) server.say(login, "ann", "Hello!");
  const place = { time: Date.now(), longitude: 24, application: "ios" };
  addPosition(server.hub.store, server.uin("boris"), { ...place, latitude: 49.5 });
  // An invalid position, which would keep the map drawing forever.
  addPosition(server.hub.store, server.uin("boris"), { ...place, latitude: 1e15, time: place.time - 1000 });
  addPosition(server.hub.store, server.uin("olena"), { ...place, latitude: 49.5, time: place.time - 86_400_000 });
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  const { page } = ann;
  // An invalid address for map tiles leaves the positions visible.
  await page.evaluate(
    () => void Object.assign(ovConst.ClientSettings, { MapTiles: "https://tiles.invalid/{z}?{key}" }),
  );
  const show = async () => {
    await page.locator("#btnTopContextMenu").click();
    await page.getByRole("menuitem", { name: "Location request" }).click();
  };
  const map = page.frameLocator("#geoIframe");

  // The response arrives after another dialog has been opened.
  server.delay(CMD.cs_get_user_gps_history, 1500);
  await open(ann, BORIS);
  await show();
  await map.locator(".leaflet-control-scale").waitFor();
  await open(ann, OLENA);
  await show();
  await page.getByText("No locations in this period").waitFor();
  await open(ann, BORIS);
  await show();
  await map.locator(".leaflet-tooltip").waitFor();

  // An open list keeps the focus while the conversation is redrawn.
  await page.locator("#geoTimeLine vaadin-select-value-button").press("Enter");
  await page.locator("vaadin-select-item:focus").waitFor();
  server.push("ann", CMD.sc_typing_notify, { UIN: server.uin("boris") });
  await page.locator("header").getByText("typing").waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Period yesterday" }).waitFor();
  // After moving the map, text goes to the partner.
  await map.locator(".leaflet-map-pane").click({ position: { x: 200, y: 80 }, force: true });
  await page.locator("#enterChatTextChatFrame:focus").waitFor();
  await page.keyboard.type("There you are!");
  await holds(ann, "There you are!");
  // Esc closes the map before it hides the window.
  await page.keyboard.press("Escape");
  await page.locator("#geoIframe").waitFor({ state: "detached" });
});
