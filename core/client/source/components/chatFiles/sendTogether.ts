import { type Collected, collectPlaces, type Places } from "../../../modules/ovtools/files/ovBundleFilesAssembler.ts";
import { type BundleProgress, BundleSender } from "../../../modules/ovtools/files/ovBundleFilesSender.ts";
import type { Target } from "../../../modules/ovtools/files/ovUploaderViaServer.ts";
import type { OvVisualisation } from "../../../modules/ovtools/files/ovVisualisation.ts";
import { idempotencyKey, type UnsentFiles } from "../../../modules/ovtools/files/unsentFiles.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

interface Dependencies {
  strip: OvVisualisation;
  unsent: UnsentFiles;
  nameOf(target: Target): string;
}

/** Files and folders that are sent as one message. For those on disk the paths are enough. */
export type Chosen = Collected | { places: Places };

/** Returns the function that sends folders, and several files at once. */
export function createBundleSender(root: RootScope, { strip, unsent, nameOf }: Dependencies) {
  const bundles = new BundleSender(root);

  return async function sendTogether(chosen: Chosen, target: Target): Promise<void> {
    const stop = new AbortController();
    const user = ovConst.UserInfo.UIN;
    const isOwner = () => user === ovConst.UserInfo.UIN;
    const batch = `bundle ${user} ${ovService.RandomHash(8)}`;
    const name = titleOf(chosen);
    const view = strip.begin("upload", name, () => stop.abort(), nameOf(target));
    // Files that exist only in the page are too large to be stored here. Their name tells the user what to choose
    // again.
    const keep = ({ places }: Chosen) => isOwner() && unsent.add([{ batch, name, target, ...(places && { places }) }]);
    const drop = () => isOwner() && unsent.remove(batch);
    const show = ({ stage, done, total }: BundleProgress) => {
      const [ready, all] = [done, total].map((bytes) => ovService.formatFileSize(bytes));
      const state = stage === "hash" ? text("transfer.preparing") : `${ready} / ${all}`;
      view.show({ state, percent: total ? (done * 100) / total : 100 });
    };
    let retryInput = chosen;
    keep(chosen);
    try {
      const collected = "source" in chosen ? chosen : await collectPlaces(root, chosen.places, stop.signal);
      const { places, folders, files } = collected;
      retryInput = places ? { places } : collected;
      keep(retryInput);
      view.show({ name: `${name}: ${text("bundle.content", folders.length, files.length)}` });
      await bundles.send(
        collected,
        `${target.chatType}-${target.ID}`,
        show,
        stop.signal,
        idempotencyKey({ batch, name }),
      );
    } catch (failure) {
      const { message } = failure as Error;
      if (!stop.signal.aborted) return view.fail(message, () => void sendTogether(retryInput, target), drop);
    }
    drop();
    view.end();
  };
}

function titleOf(chosen: Chosen): string {
  if ("source" in chosen) return (chosen.folders[0] ?? chosen.files[0])?.Name ?? "";
  return ovService.extractFileName(chosen.places.paths[0] ?? "");
}
