/**
 * Creates the page's units, one after the other: each gets the scope that all share and the units that it works with,
 * which therefore stand above it. Whoever is created can already ask everyone above.
 */
import { OvConnect } from "../modules/controllers/ovConnect.ts";
import { ovComponents } from "../modules/ovtools/other/ovComponents.ts";
import { OvStatistics } from "../modules/ovtools/other/ovStatistics.ts";
import { OvStorage } from "../modules/ovtools/other/ovStorage.ts";
import { emojiStorage, OvEmojiList } from "../modules/ovtools/ovRenderer/ovEmojiList.ts";
import { chatFiles } from "./components/chatFiles/chatFiles.ts";
import { chatFrameController } from "./components/chatFrame/chatFrameController.ts";
import { chatWrapperController } from "./components/chatWrapper/chatWrapperController.ts";
import { commonContactsController } from "./components/contacts/commonContactsController.ts";
import { personalContactsController } from "./components/contacts/personalContactsController.ts";
import { dialogsController } from "./components/dialogs/dialogsController.ts";
import { loginController } from "./components/login/loginController.ts";
import { mainController } from "./components/main/mainController.ts";
import { registerLateViews } from "./components/openView.ts";
import { serverManagerController } from "./components/serverManager/serverManagerController.ts";
import { welcomeController } from "./components/welcome/welcomeController.ts";
import { directFiles } from "./service/directFiles/index.ts";
import { outbox } from "./service/outbox/outbox.ts";
import { ovAvatars } from "./service/ovAvatars.ts";
import { OvCmdParser } from "./service/ovCmdParser/index.ts";
import { ovDialogsList } from "./service/ovDialogsList/index.ts";
import { OvMessageRender } from "./service/ovMessageRender/index.ts";
import { usersCustomOptions } from "./service/ovUsersCustomOptions.ts";
import { ovUsersSmallInfo } from "./service/ovUsersSmallInfo/index.ts";
import { ovPluginClient } from "./service/plugins/index.ts";

export function startUnits(): void {
  const root = ovComponents.root;
  const connect = new OvConnect(root);
  new OvStorage(root);
  const statistics = new OvStatistics(root);
  const emojiList = new OvEmojiList(emojiStorage(root));
  const hub = new OvCmdParser(connect, root, { statistics, emojiList });
  ovUsersSmallInfo(root);
  ovAvatars(root);
  ovDialogsList(root);
  const sent = outbox(root);
  const renderer = new OvMessageRender(root);
  mainController(root, { hub, connect, statistics });
  loginController(root);
  serverManagerController(root);
  chatWrapperController(root);
  usersCustomOptions(root);
  directFiles(root);
  chatFrameController(root, { renderer, emojiList, outbox: sent });
  chatFiles(root);
  dialogsController(root);
  commonContactsController(root);
  personalContactsController(root);
  welcomeController(root);
  ovPluginClient(root, renderer);
  registerLateViews(root);
}
