import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toast } from "../../ui/overlays.ts";

const texts: Record<string, 1134 | 1135 | 1136> = { insecure: 1134, denied: 1135, nodevice: 1136 };

/**
 * Shows why the user can't take part: what is wrong with the microphone, or else that the conference can't be reached.
 */
export function showMediaError(reason: string): void {
  toast(ovService.Lang(texts[reason] ?? 1137), "error");
}
