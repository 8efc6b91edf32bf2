import assert from "node:assert/strict";
import { existsSync, mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { LineClient } from "../session/lineClient.ts";
import { type Client, startClient } from "./fixtures/client.ts";
import { contentOf } from "./fixtures/folders.ts";
import { hurry, logIn, reconnect } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import { card, confirm, errorCard } from "./fixtures/talk.ts";

const env = { NODE_OPTIONS: `--import=${import.meta.resolve("./fixtures/loopbackNetwork.ts")}` };

/** While the user is active, an offer waits behind its button. */
async function seeOffer({ page }: Client): Promise<void> {
  await page.locator("#btn_ReceiveFiles").waitFor();
  await page.evaluate(() => void ovComponents.root.$broadcast("toggleTool", ["ReceiveFiles"]));
  await page.getByRole("button", { name: "Accept" }).waitFor();
}

test("accepts only the offer that the user has seen", async () => {
  await using server = await startServer();
  await using boris = await startClient({ server, env });
  await logIn(boris, "boris");
  const olena = await LineClient.login(server, "olena");
  const offer = (name: string) => {
    const List = ["1", name, "", "5", "128", ""].join("•");
    olena.send(CMD.cs_files_request_transfer, {
      UIN: server.uin("boris"),
      FilesCount: 1,
      FilesSize: 5,
      Desc: "",
      List,
    });
  };
  await boris.page.keyboard.press("Shift"); // the user is active
  offer("withdrawn.txt");
  await card(boris, "Files receiving request").waitFor();
  olena.send(CMD.cs_files_transfer_request_abort, { UIN: server.uin("boris") });
  await card(boris, "Files receiving request").waitFor({ state: "detached" });
  const beginning = "a long name ".repeat(9);
  offer(`${beginning}song.mp3`);
  await seeOffer(boris);
  const name = boris.page.locator(".ov-offer li > .ov-cut");
  await name.hover();
  await boris.page.locator("[title$='song.mp3']").waitFor();
  // The click comes before the second offer is drawn.
  await boris.page.evaluate(() => {
    const once = new AbortController();
    const { root } = ovComponents;
    const click = () => {
      once.abort();
      document.querySelector<HTMLElement>(".ov-offer-answers vaadin-button")?.click();
    };
    root.$on("directReceiveChanged", click, { signal: once.signal });
  });
  offer(`${beginning}other.exe`);
  await boris.page.locator(".ov-offer").getByText("other.exe").waitFor();
  // The pointer is still on the name, whose end is cut off.
  await name.hover({ position: { x: 9, y: 9 } });
  await boris.page.locator("[title$='other.exe']").waitFor();
  await boris.page.getByRole("button", { name: "Accept" }).click();
  await olena.next(CMD.sc_files_transfer_accept);
  await olena.close();
});

const openPrivate = ({ page }: Client, uin: number): Promise<unknown> =>
  page.evaluate((uin) => {
    dispatchEvent(new PointerEvent("pointerdown")); // as if the user had clicked
    ovComponents.root.$broadcast("OpenPrivate", [uin]);
  }, uin);

test("sends a folder directly to a user, undisturbed by a third one", async (t) => {
  await using server = await startServer();
  await using ann = await startClient({ server, env });
  await using boris = await startClient({ server, env });
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  const olena = await LineClient.login(server, "olena");
  const numbers = { ann: server.uin("ann"), boris: server.uin("boris") };

  const sent = join(ann.home, "sent/Photos");
  mkdirSync(join(sent, "summer"), { recursive: true });
  for (let n = 0; n < 1000; n++) writeFileSync(join(sent, n % 2 ? "summer" : "", `${n}.jpg`), `picture ${n}`.repeat(n));

  await step(t, "leaves the focus in a field when an offer appears", async () => {
    await openPrivate(ann, numbers.boris);
    ann.order("dialog", { filePaths: [sent] });
    await ann.page.locator("#clipPopupButton").click();
    const search = boris.page.locator("#CommonContacts input");
    await search.pressSequentially("Olena");
    await ann.page.getByText("A folder, from computer to computer").click();
    await card(boris, "Files receiving request").waitFor();
    await boris.page.keyboard.type(" Koval");
    assert.equal(await search.inputValue(), "Olena Koval");
  });

  /** A third user sends commands about the transfer. */
  const disturb = (): void => {
    for (const UIN of Object.values(numbers)) {
      for (const code of [CMD.cs_files_transfer_deny, CMD.cs_files_transfer_abort, CMD.cs_files_transfer_request_abort])
        olena.send(code, { UIN });
      olena.send(CMD.cs_files_transfer_accept, { UIN, Port: 9, Interfaces: "127.0.0.1", BufSize: 512 });
      olena.send(CMD.cs_files_success_recieved, { UIN });
      olena.send(CMD.cs_files_transfer_progress, { UIN, Percents: 99, TotalSize: 1, CurrentTransfer: 1 });
    }
  };
  const accept = boris.page.getByRole("button", { name: "Accept" });
  let folder = "";

  await step(t, "transfers a folder despite commands of a third user", async () => {
    await seeOffer(boris);
    disturb();
    await accept.click();
    await boris.page.locator("#directTransfers progress").waitFor();
    disturb();

    await ann.page.getByText("1000 files sent").waitFor();
    await boris.page.getByText("1000 files accepted").waitFor();
    folder = (await boris.page.locator(".openFolder").getAttribute("filepath")) ?? "";
    assert.deepEqual(contentOf(join(folder, "Photos")), contentOf(sent));
    await boris.page.locator("#btn_ReceiveFiles").waitFor({ state: "detached" });
  });

  await step(t, "cancels a transfer for both users", async () => {
    // Both users see the cancellation. The transfer in the other direction continues.
    boris.order("dialog", { filePaths: [join(sent, "4.jpg")] });
    await boris.page.keyboard.press("Control+Shift+V");
    await seeOffer(ann);
    const elsewhere = await LineClient.login(server, "boris");
    for (const [refuse, stopped] of [
      [() => boris.page.locator("#ReceiveFiles").getByRole("button", { name: "Cancel" }).click(), ann],
      [() => ann.page.locator("#directTransfers button").click(), boris],
    ] as const) {
      ann.order("dialog", { filePaths: [join(sent, "2.jpg")] });
      await ann.page.keyboard.press("Control+Shift+V");
      await seeOffer(boris);
      await refuse();
      await stopped.page.getByText("File transfer aborted").last().waitFor();
      await ann.page.locator("#directTransfers").waitFor({ state: "detached" });
      await accept.waitFor({ state: "detached" });
      // The offer is withdrawn from the other computer, too.
      await elsewhere.next(CMD.sc_files_transfer_request_abort);
    }
    await elsewhere.close();
  });

  await step(t, "completes the transfer in the other direction", async () => {
    await ann.page.getByRole("button", { name: "Accept" }).click();
    await ann.page.getByText("1 file accepted").waitFor();
  });

  await step(t, "ends a transfer that the server refuses", async () => {
    server.refuse(CMD.cs_files_request_transfer, 11);
    ann.order("dialog", { filePaths: [join(sent, "2.jpg")] });
    await ann.page.keyboard.press("Control+Shift+V");
    await errorCard(ann).click();
    await confirm(ann);
    await ann.page.locator("#directTransfers").waitFor({ state: "detached" });
  });

  await step(t, "accepts files of trusted users automatically", async () => {
    await boris.page.evaluate((ann) => {
      ovComponents.root.customUserOptions.setUserOption(ann, "autoReceive", true);
    }, numbers.ann);
    ann.order("dialog", { filePaths: [join(sent, "2.jpg")] });
    await ann.page.keyboard.press("Control+Shift+V");
    await boris.page.getByText("1 file accepted").waitFor();
    await ann.page.locator("#directTransfers").waitFor({ state: "detached" });
  });

  await step(t, "ends when another computer has accepted the files", async () => {
    // The files go to another computer that has accepted them, too. The sender announces them, but never connects here.
    const List = ["1", "song.mp3", "", "5", "128", ""].join("•");
    olena.send(CMD.cs_files_request_transfer, { UIN: numbers.boris, FilesCount: 1, FilesSize: 5, Desc: "", List });
    await seeOffer(boris);
    await accept.click();
    const counts = { Percents: 50, TotalSize: 5, CurrentCount: 0, TotalCount: 1, Speed: 1, CurrentTransfer: 2 };
    await olena.next(CMD.sc_files_transfer_accept);
    olena.send(CMD.cs_files_transfer_progress, { UIN: numbers.boris, ...counts });
    await boris.page.locator("#directTransfers").waitFor({ state: "detached" });
    await openPrivate(boris, numbers.ann);
  });

  await step(t, "cancels transfers when the page is reloaded", async () => {
    // Reloading the page cancels its transfers, because the sender could no longer see or stop them.
    const film = join(ann.home, "film.mp4");
    writeFileSync(film, "");
    truncateSync(film, 2_000_000_000);
    ann.order("dialog", { filePaths: [film] });
    await ann.page.keyboard.press("Control+Shift+V");
    // Until bytes arrive, the sender may not have begun: a reload then would leave nothing to cancel.
    await boris.page.locator("#directTransfers progress:not([value='0'])").waitFor();
    await ann.page.reload();
    await boris.page.locator("#directTransfers").waitFor({ state: "detached" });
    assert.ok(!existsSync(join(folder, "film.mp4")));
    await logIn(ann, "ann");
    await openPrivate(ann, numbers.boris);
  });

  await step(t, "ends transfers after a reconnect", async () => {
    await hurry(boris);
    server.lose(CMD.cs_files_transfer_accept);
    ann.order("dialog", { filePaths: [join(sent, "2.jpg")] });
    await ann.page.keyboard.press("Control+Shift+V");
    await boris.page.locator("#directTransfers").waitFor();
    await boris.page.waitForFunction(
      (ann) => ovComponents.root.$broadcast("getUserState", [ann]) !== ovConst.states.offline,
      numbers.ann,
    );
    boris.order("dialog", { filePaths: [join(sent, "4.jpg")] });
    await boris.page.keyboard.press("Control+Shift+V");
    await seeOffer(ann);
    await reconnect(boris, () => server.cut("boris"));
    for (const { page } of [ann, boris]) await page.locator("#directTransfers").waitFor({ state: "detached" });
    await olena.close();
  });
});
