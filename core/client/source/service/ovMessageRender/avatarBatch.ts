import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";

/** Asks for the pictures of the authors that are drawn: at once for the first, then once a second for all that came. */
export function avatarBatch(root: RootScope): (uin: number) => void {
  const wanted = new Set<number>();
  let isPaused = false;

  const ask = () => {
    isPaused = wanted.size > 0;
    if (!isPaused) return;
    root.$broadcast("showAvatars", [[...wanted]]);
    wanted.clear();
    setTimeout(ask, 1000);
  };
  return (uin) => {
    if (uin <= 0) return;
    wanted.add(uin);
    if (isPaused) return;
    isPaused = true;
    setTimeout(ask);
  };
}
