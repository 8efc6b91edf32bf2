import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { startServer } from "../../demo/server.ts";
import { LineClient } from "../session/lineClient.ts";
import { until } from "../until.ts";
import { homeFolder, startClient } from "./fixtures/client.ts";
import { logIn } from "./fixtures/session.ts";
import { step } from "./fixtures/step.ts";
import {
  attach,
  attachFiles,
  BORIS,
  card,
  choose,
  confirm,
  holds,
  input,
  message,
  open,
  write,
} from "./fixtures/talk.ts";

const sha1 = (content: Buffer) => createHash("sha1").update(content).digest("hex");

test("sends a file byte for byte, and opens it where it was saved", async (t) => {
  await using server = await startServer({ maxUploadMegabytes: 40 });
  const folder = homeFolder(t);
  const content = randomBytes(30_000_000);
  const path = join(folder, "Звіт за рік.bin");
  writeFileSync(path, content);
  server.say("boris", "ann", "Where is the report?");
  await using ann = await startClient({ server });
  await using boris = await startClient({ server });
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  await open(ann, "Борис");
  await open(boris, "Ann");

  const link = boris.page.locator(".openOrDownloadFile", { hasText: "Звіт за рік.bin" });
  const other = boris.page.locator(".openOrDownloadFile", { hasText: "later.bin" });
  const saved = join(folder, "saved.bin");
  const retry = boris.page.getByRole("button", { name: "Try again" });

  await step(t, "sends a file although another one is refused", async () => {
    const film = join(folder, "film.mp4");
    writeFileSync(film, Buffer.alloc(42_000_000));
    await attachFiles(ann, "File", film, path);
    await ann.page.getByRole("alertdialog").getByText("film.mp4").waitFor();
    await confirm(ann);
    await link.waitFor();
    await ann.page.locator("#chatTransfers").waitFor({ state: "detached" });
  });

  await step(t, "saves the file at the chosen path", async () => {
    boris.order("dialog", { canceled: false, filePath: saved });
    server.disturb("files", { status: 500 });
    await link.dblclick();
    // It is saved to the chosen path.
    await retry.click();
    await boris.page.getByText("File downloaded").waitFor();
    assert.equal(sha1(readFileSync(saved)), sha1(content));
    assert.equal(boris.calls.filter(({ call }) => call === "dialog.showSaveDialog").length, 1);
  });

  await step(t, "sends the message on Enter after a click on the file", async () => {
    await input(boris).fill("Thank");
    await link.click();
    await write(boris, "s!");
    await message(ann, "Thanks!").waitFor();
  });

  await step(t, "opens the saved file from the menu of its message", async () => {
    const received = boris.page.locator(".msgWrap", { has: link });
    await received.hover();
    // The tools don't cover the time, whose tooltip has the date.
    assert.ok(await received.locator(".messageTime").isVisible());
    await received.locator(".msgMenu").click();
    await boris.page.getByRole("menuitem", { name: "Open" }).click();
    for (const times of [1, 2]) assert.deepEqual((await boris.called("shell.openPath", times)).args, [saved]);
    await received.getByTitle("Show in folder").click();
    assert.deepEqual((await boris.called("shell.showItemInFolder")).args, [saved]);
  });

  await step(t, "downloads the file again if another one has replaced it", async () => {
    const later = join(folder, "later.bin");
    writeFileSync(later, "later");
    // It is no picture, although it was chosen as one.
    await attachFiles(ann, "Image", later);
    // Damaged content replaces a file, too.
    server.disturb("files", { gatewayPage: "LATER" });
    boris.order("dialog", { canceled: false, filePath: saved });
    await other.click();
    await until("the damaged file", () => readFileSync(saved, "latin1") === "LATER");
    await retry.waitFor();
    boris.order("dialog", { canceled: true });
    await link.click();
    await boris.called("dialog.showSaveDialog", 3);
    // A retry may replace what was there when the download failed.
    await retry.click();
    await until("the other file", () => readFileSync(saved, "latin1") === "later");
  });

  await step(t, "doesn't save an error page in place of the file", async () => {
    server.disturb("files", { status: 200 });
    boris.order("dialog", { canceled: false, filePath: saved });
    await link.click();
    await boris.page.locator(".ov-transfer").getByText("this is not the file that was sent").waitFor();
    assert.equal(readFileSync(saved, "latin1"), "later");
  });

  await step(t, "asks for the path of a retry again if another file was saved there", async () => {
    writeFileSync(saved, "newer");
    boris.order("dialog", { canceled: true });
    await retry.click();
    await boris.called("dialog.showSaveDialog", 5);
  });

  await step(t, "shows a failed download although the search is open", async () => {
    await boris.page.keyboard.press("Control+Shift+F");
    await boris.page.locator("#HistorySearch input").fill("Thanks");
    await boris.page.getByRole("option", { name: "Thanks!" }).click();
    boris.order("dialog", { canceled: false, filePath: join(saved, "no folder") });
    await boris.page.locator("#HistorySearch .openOrDownloadFile", { hasText: "Звіт за рік.bin" }).click();
    await boris.page.getByRole("alert").getByText("Download file error").waitFor();
  });
});

test("saves the photo of a person", async () => {
  await using server = await startServer();
  const photo = readFileSync(new URL("../../demo/pictures/boris.jpg", import.meta.url));
  const boris = await LineClient.login(server, "boris");
  boris.send(CMD.cs_set_uin_foto, { Buf: photo.toString("base64") });
  server.say("boris", "ann", "Do you like my new photo?");
  await using ann = await startClient({ server });
  await logIn(ann, "ann");
  await open(ann, BORIS);
  await ann.page.evaluate(() => void ovComponents.root.$broadcast("toggleTool", ["PrivateInfo"]));
  await ann.page.locator("#PrivateInfo img").click({ button: "right" });
  const filePath = join(ann.home, "photo.jpg");
  ann.order("dialog", { canceled: false, filePath });
  await ann.page.getByRole("button", { name: "Save image" }).click();
  await ann.page.getByText("File downloaded").waitFor();
  assert.deepEqual(readFileSync(filePath), photo);
  await boris.close();
});

test("previews a pasted picture, and downloads it once for its reader", async (t) => {
  await using server = await startServer();
  for (const name of ["olena", "boris"]) server.say(name, "ann", "How does it look?");
  await using ann = await startClient({ server });
  await using boris = await startClient({ server, env: { ORVANE_LOG: "full" } });
  await Promise.all([logIn(ann, "ann"), logIn(boris, "boris")]);
  await open(ann, "Борис");
  await open(boris, "Ann");

  const paste = (isWriting = true) =>
    ann.page.evaluate(async (isWriting) => {
      const canvas = new OffscreenCanvas(640, 400);
      const paper = canvas.getContext("2d") as OffscreenCanvasRenderingContext2D;
      paper.fillStyle = "teal";
      paper.fillRect(0, 0, 640, 400);
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([await canvas.convertToBlob()], "image.png", { type: "image/png" }));
      const field = document.getElementById("enterChatTextChatFrame");
      // An impatient user pastes twice. There is one preview all the same.
      for (const _ of [1, 2]) {
        field?.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
      }
      // The user begins to write before the picture is decoded.
      if (isWriting) field?.dispatchEvent(new KeyboardEvent("keydown", { key: "L", bubbles: true }));
    }, isWriting);
  const picture = boris.page.locator(".chatImage > img");

  await step(t, "keeps the selected text if the picture isn't sent", async () => {
    await input(ann).fill("Like that");
    await input(ann).selectText();
    await paste();
    await ann.page.getByRole("alertdialog").getByText("Cancel", { exact: true }).click();
    await ann.page.getByRole("alertdialog").waitFor({ state: "detached" });
    assert.equal(await input(ann).inputValue(), "Like that");
    await input(ann).fill("");
  });

  const previewButton = ann.page.locator("vaadin-confirm-dialog vaadin-button:focus");
  /** Opens a dialog as a click on its notification does. */
  const openBehind = (name: string) =>
    ann.page.evaluate(
      (dialog) => void ovComponents.root.$broadcast("selectDialog", [dialog, true]),
      `UIN-${server.uin(name)}`,
    );

  await step(t, "sends no chosen files after another dialog has opened", async () => {
    const asked = ann.page.waitForEvent("filechooser");
    await attach(ann, "File");
    await asked;
    // The chooser has the focus, and looking for the file takes a minute. Meanwhile no dialog opens by itself.
    await ann.page.evaluate(() => {
      dispatchEvent(new Event("blur"));
      const now = performance.now.bind(performance);
      performance.now = () => now() + 60_000;
    });
    server.say("olena", "ann", "", CMD.msgType.BEEP);
    await card(ann, "Signal from").waitFor();
    await ann.page.evaluate(() => Reflect.deleteProperty(performance, "now"));
    await openBehind("olena");
    await ann.chooseFiles("#chosenFiles", fileURLToPath(import.meta.url));
    await ann.page.getByText("Nothing was sent").waitFor();
    await open(ann, "Борис");
  });

  await step(t, "closes the preview when another dialog opens", async () => {
    await paste();
    await previewButton.waitFor();
    await openBehind("olena");
    await ann.page.getByRole("alertdialog").waitFor({ state: "detached" });
    await open(ann, "Борис");
  });

  await step(t, "leaves the keyboard to a user who writes elsewhere", async () => {
    await ann.page.keyboard.press("Control+F");
    await ann.page.locator("#searchChatTextChatFrame input:focus").waitFor();
    await paste(false);
    await card(ann, "Sending image").waitFor();
    // Keys over another question aren't for the message.
    await choose(ann, message(ann, "How does it look?"), "Delete");
    await previewButton.waitFor();
    await ann.page.keyboard.type("no");
    assert.equal(await input(ann).inputValue(), "");
    await ann.page.keyboard.press("Escape");
    await ann.page.getByRole("alertdialog").waitFor({ state: "detached" });
    await open(ann, "Олена");
    await card(ann, "Sending image").waitFor({ state: "detached" });
    await open(ann, "Борис");
  });

  await step(t, "sends the picture on Enter, and keeps the caption", async () => {
    await ann.page.keyboard.type("Like");
    await paste();
    // Enter can follow the paste at once. The caption stays in the input.
    await previewButton.waitFor();
    await openBehind("boris");
    await ann.page.keyboard.type(" thatt");
    // Undo would move the focus to the text behind the preview.
    for (const key of ["Backspace", "Control+Backspace", "Control+z"]) await ann.page.keyboard.press(key);
    await ann.page.keyboard.press("Control+v");
    await ann.page.getByText("Not pasted").waitFor();
    await ann.page.keyboard.type("this");
    await ann.page.keyboard.press("Shift+?");
    await ann.page.keyboard.press("Enter");
    await ann.page.getByRole("alertdialog").waitFor({ state: "detached" });

    const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
    await until("the whole picture", async () => (await width()) === 640);
    assert.equal(await ann.page.locator("#enterChatTextChatFrame").inputValue(), "Like this?");
    assert.deepEqual([await picture.getAttribute("width"), await picture.getAttribute("height")], ["200", "125"]);
    assert.match((await picture.getAttribute("alt")) ?? "", /^Screenshot \(Ann Miller\).*\.png$/);
  });

  await step(t, "opens the picture in a window of its own", async () => {
    const Hash = await picture.getAttribute("hash");
    for (const [mishap, FileName] of [
      [undefined],
      [{ status: 500 }],
      [undefined, "photo.jfif"],
      [undefined, "nofile.gif"],
    ] as const) {
      if (mishap) server.disturb("files", mishap);
      // The address of a picture never opens in the system's browser, for any file name.
      if (FileName) server.say("ann", "boris", JSON.stringify({ Hash, FileName }), CMD.msgType.IMAGE_NEW);
      const opened = boris.page.context().waitForEvent("page");
      await boris.page.locator(`.chatImage[data-address] > img${FileName ? `[fileName="${FileName}"]` : ""}`).click();
      const window = await opened;
      if (!FileName) await window.getByAltText("Screenshot").waitFor();
      await window.waitForFunction(() => document.images[0]?.naturalWidth === 640);
      if (!FileName) {
        // Next to the picture, too.
        await window.mouse.click(5, 100, { button: "right" });
        boris.order("dialog", { canceled: true });
        await window.getByRole("button", { name: "Save image" }).click();
        // While the menu closes, it takes the next key.
        await window.locator("orvane-box").waitFor({ state: "detached" });
      }
      // The browser would show the address over the input while the pointer is on the picture.
      assert.equal(await boris.page.locator(".chatImage[href]").count(), 0);
      // Otherwise it would be a browser with tabs and an address bar.
      assert.equal(await window.evaluate(() => outerHeight - innerHeight), 0);
      const closed = window.waitForEvent("close");
      // The window may close before the key is released.
      await window.keyboard.press("Escape").catch(() => {});
      await closed;
    }
  });

  // The session key grants full access, so it stays in memory.
  const key = await boris.page.evaluate(() => String(ovConst.UserInfo.sid));
  assert.match(key, /^\w{32}$/);

  await step(t, "copies links and messages without the session key", async () => {
    assert.equal(await boris.page.locator(`[data-address*="${key}"], [src*="${key}"]`).count(), 0);
    await boris.page.locator(".chatImage").first().click({ button: "right" });
    await boris.page.getByRole("menuitem", { name: "Copy link" }).click();
    await input(boris).press("Control+V");
    assert.match(await input(boris).inputValue(), /^http:.*Screenshot.*\.png$/, "others get the link without it");
  });

  await step(t, "pastes the text of cells if pictures aren't allowed", async () => {
    // Copied cells include a picture. Without the right to send pictures, their text is pasted.
    await boris.page.evaluate(
      async (rights) => {
        for (const right of rights) ovConst.MyRightsSet[right - 1] = false;
        const canvas = new OffscreenCanvas(8, 8);
        canvas.getContext("2d");
        const cells = { "text/plain": "Monday\t12", "image/png": await canvas.convertToBlob() };
        await navigator.clipboard.write([new ClipboardItem(cells)]);
      },
      [CMD.RS.QPrivInsertFiles, CMD.RS.QImagesPrivates],
    );
    await input(boris).fill("");
    await input(boris).press("Control+V");
    await holds(boris, "Monday\t12");
  });

  await step(t, "stores the session key nowhere", async () => {
    const opened = boris.page.context().waitForEvent("page");
    await boris.page.locator(".chatImage").first().click({ button: "right" });
    await boris.page.getByRole("menuitem", { name: "Open" }).click();
    const closed = (await opened).waitForEvent("close");
    await boris.page.reload();
    await closed;
    await boris.quit();
    const files = readdirSync(boris.profile, { recursive: true, withFileTypes: true }).filter((entry) =>
      entry.isFile(),
    );
    const telling = files
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((path) => readFileSync(path).includes(key));
    assert.deepEqual(telling, []);
  });
});

test("resends an interrupted file once, to its own dialog", async (t) => {
  await using server = await startServer();
  const folder = homeFolder(t);
  const path = join(folder, "plan.bin");
  writeFileSync(path, randomBytes(20_000_000));
  server.say("boris", "ann", "Hello!");
  server.say("olena", "ann", "Hi!");
  await using ann = await startClient({ server });
  const { page } = ann;
  await logIn(ann, "ann");
  const strip = page.locator("#chatTransfers");
  const sent = page.locator(".ov-frame:not([data-away]) .openOrDownloadFile", { hasText: "plan.bin" });

  await step(t, "uploads a dropped file", async () => {
    // Dropped on one dialog while the user opens another one.
    await open(ann, "Борис");
    server.disturb("uploading", { brokenAfter: 5_000_000 });
    const devTools = await page.context().newCDPSession(page);
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      // On a busy page, the click is handled first.
      if (type === "drop") await open(ann, "Олена");
      const data = { items: [], files: [path], dragOperationsMask: 1 };
      await devTools.send("Input.dispatchDragEvent", { type, x: 500, y: 300, data });
    }
  });

  await step(t, "opens no address that is dropped", async () => {
    const isRefused = await input(ann).evaluate((field) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData("text/uri-list", "smb://files/plan.bin");
      return !field.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    });
    assert.ok(isRefused);
  });

  await step(t, "sends no picture of the page that is dragged by mistake", async () => {
    await input(ann).evaluate((field) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(["?"], "slip.png"));
      for (const type of ["dragstart", "drop"]) {
        field.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
      }
    });
    await strip.getByText("the connection to the server broke off").waitFor();
    assert.equal(await strip.getByText("slip.png").count(), 0);
  });

  const signal = () => Promise.withResolvers<void>();
  const [begun, cancelled, isElsewhere] = [signal(), signal(), signal()];
  const late = () => {
    begun.resolve();
    return cancelled.promise;
  };

  await step(t, "resends the file once after a double click", async () => {
    server.disturb("uploading", { late });
    // A double click on a busy page.
    await strip.getByRole("button", { name: "Try again" }).evaluate((again: HTMLElement) => {
      again.click();
      again.click();
    });
    await begun.promise;
    await strip.getByRole("button", { name: "Cancel" }).click();
    await strip.waitFor({ state: "detached" });
    cancelled.resolve();
  });

  await step(t, "sends the file to its own dialog", async () => {
    server.disturb("uploading", { late: () => isElsewhere.promise });
    await attachFiles(ann, "File", path);
    await strip.waitFor();
    await open(ann, "Борис");
    await strip.getByText("Олена Коваль: plan.bin").waitFor();
    isElsewhere.resolve();
    await strip.waitFor({ state: "detached" });
    assert.equal(await sent.count(), 0);
  });

  await step(t, "withdraws a file that is delivered while it is cancelled", async () => {
    // It is delivered while the page is too busy to handle that or the click on "Cancel".
    const secret = join(folder, "secret.bin");
    writeFileSync(secret, randomBytes(1000));
    const [isSending, arrives] = [signal(), signal()];
    const hold = () => {
      isSending.resolve();
      return arrives.promise;
    };
    server.disturb("uploading", { late: hold });
    await attachFiles(ann, "File", secret);
    await isSending.promise;
    const isBusy = page.waitForEvent("console", (line) => line.text() === "busy");
    const busy = strip.getByRole("button", { name: "Cancel" }).evaluate((cancel: HTMLElement) => {
      console.log("busy");
      for (const end = performance.now() + 1000; performance.now() < end; );
      cancel.click();
    });
    await isBusy;
    arrives.resolve();
    await busy;
    await strip.waitFor({ state: "detached" });
  });

  await step(t, "uploads nothing that the server already has", async () => {
    server.disturb("uploading", { status: 500 });
    await attachFiles(ann, "File", path);
    await sent.waitFor();
    assert.equal(await message(ann, "secret.bin").count(), 0);
    await open(ann, "Олена");
    await sent.waitFor();
    assert.equal(await sent.count(), 1);
  });
});

test("offers uploads interrupted by a restart, and sends them once", async (t) => {
  await using server = await startServer();
  const home = homeFolder(t);
  const path = join(home, "plan.bin");
  writeFileSync(path, randomBytes(1_000_000));
  const voice = randomBytes(3_000_000).toString("hex");
  server.say("boris", "ann", "Hello!");
  {
    await using ann = await startClient({ server, home });
    await logIn(ann, "ann");
    await open(ann, "Борис");
    server.disturb("uploading", { late: () => new Promise(() => {}) }, 2);
    await attachFiles(ann, "File", path);
    await ann.page.evaluate(
      ([voice, Type]) => {
        const file = new File([voice], "voice.mp3", { type: "audio/mpeg" });
        ovComponents.root.sendPageFile(ovComponents.root.GetChatTypeID(), { file, Type, Duration: 3 });
      },
      [voice, CMD.msgType.AUDIO] as const,
    );
    await ann.page.locator("#chatTransfers", { hasText: "voice.mp3" }).getByText("5.72 MB").waitFor();
    await ann.page.locator("#chatTransfers").getByText("/ 976").waitFor();
    // Another file waits in the queue, and is cancelled.
    await ann.page.evaluate((Type) => {
      ovComponents.root.sendPageFile(ovComponents.root.GetChatTypeID(), { file: new File(["-"], "note.txt"), Type });
    }, CMD.msgType.FILE_NEW);
    const note = ann.page.locator(".ov-transfer", { hasText: "note.txt" });
    await note.getByRole("button", { name: "Cancel" }).dblclick();
    await note.waitFor({ state: "detached" });
  }
  await using ann = await startClient({ home });
  await ann.page.locator("#passwordField input").waitFor();
  // The server has moved.
  await ann.page.evaluate(() => void Object.assign(ovConst.ServerInfo, { Host: "localhost" }));
  await logIn(ann, "ann");
  const lent = join(ann.profile, "cache/lent");
  assert.ok(!existsSync(lent), "what the page had lent the last run has gone with it");
  await open(ann, "Борис");
  const strip = ann.page.locator("#chatTransfers");
  const again = (name: string) => {
    const row = strip.locator(".ov-transfer", { hasText: "Борис Левченко: Not sent last time" });
    return row.filter({ hasText: name }).getByRole("button", { name: "Try again" });
  };
  // The focus stays on a file when another one is removed.
  await again("voice.mp3").focus();
  await again("plan.bin").dispatchEvent("click");
  await again("plan.bin").waitFor({ state: "detached" });
  await ann.page.keyboard.press("Enter");
  await strip.waitFor({ state: "detached" });
  const frame = ann.page.locator(".ov-frame:not([data-away])");
  await frame.locator(".ovPlayer").waitFor();
  assert.equal(await frame.locator(".openOrDownloadFile", { hasText: "plan.bin" }).count(), 1);
  assert.ok(server.hasFile(sha1(Buffer.from(voice))));
  await until("the removal of the lent files", () => readdirSync(lent).length === 0);
  await ann.command(CMD.ce_lent_file_add, new Uint8Array(9), "left by a page that is loaded anew");
  await ann.page.reload();
  await until("the removal of their folder", () => !existsSync(lent));
});
