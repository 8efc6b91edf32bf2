import "./messagesPage.ts";
import { OvTextFinder } from "../../core/client/modules/ovtools/widgets/textFinder.ts";

Object.assign(globalThis, { finder: new OvTextFinder() });
