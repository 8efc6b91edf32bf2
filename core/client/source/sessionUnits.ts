/** The units of a session, which nobody needs before the login: see units.ts. */
import "../modules/ovtools/ovService/viewMembers.ts";
import "./ui/widgetKit.ts";
import { readUsers } from "../modules/controllers/endSession.ts";
import { ovPlaySound } from "../modules/ovtools/media/playSound.ts";
import type { RootScope } from "../modules/ovtools/other/ovComponents.ts";
import { emojiOfUser } from "../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { addPrivateCalls } from "./components/calls/callButtons.ts";
import { chatFiles } from "./components/chatFiles/chatFiles.ts";
import { chatFrameController } from "./components/chatFrame/chatFrameController.ts";
import { chatWrapperController } from "./components/chatWrapper/chatWrapperController.ts";
import { commonContactsController } from "./components/contacts/commonContactsController.ts";
import { personalContactsController } from "./components/contacts/personalContactsController.ts";
import { dialogsController } from "./components/dialogs/dialogsController.ts";
import { registerLateViews } from "./components/openView.ts";
import { serverManagerController } from "./components/serverManager/serverManagerController.ts";
import { welcomeController } from "./components/welcome/welcomeController.ts";
import { directFiles } from "./service/directFiles/index.ts";
import { outbox } from "./service/outbox/outbox.ts";
import { ovAvatars } from "./service/ovAvatars.ts";
import { ovDialogsList } from "./service/ovDialogsList/index.ts";
import { OvMessageRender } from "./service/ovMessageRender/index.ts";
import { usersCustomOptions } from "./service/ovUsersCustomOptions.ts";
import { ovUsersSmallInfo } from "./service/ovUsersSmallInfo/index.ts";
import { ovPluginClient } from "./service/plugins/index.ts";

export function startSessionUnits(root: RootScope): void {
  ovPlaySound(root);
  const emojiList = emojiOfUser(root);
  ovUsersSmallInfo(root);
  void readUsers(root);
  ovAvatars(root);
  ovDialogsList(root);
  const sent = outbox(root);
  const renderer = new OvMessageRender(root);
  serverManagerController(root);
  chatWrapperController(root);
  usersCustomOptions(root);
  directFiles(root);
  chatFrameController(root, { renderer, emojiList, outbox: sent });
  chatFiles(root);
  addPrivateCalls(root);
  dialogsController(root);
  commonContactsController(root);
  personalContactsController(root);
  welcomeController(root);
  ovPluginClient(root, renderer);
  registerLateViews(root);
}
