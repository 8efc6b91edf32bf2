/** The first screen waits for its texts, so they are on their way before the rest of the first script runs. */
import { requestFirstTexts } from "./modules/ovtools/ovService/textSources.ts";

requestFirstTexts();
