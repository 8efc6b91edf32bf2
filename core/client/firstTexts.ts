/**
 * Requests the texts of the first screen before the rest of the first script runs, because that screen waits for them.
 */
import { requestFirstTexts } from "./modules/ovtools/ovService/textSources.ts";

requestFirstTexts();
