import type { HostError } from "../../../modules/cmd/channelRecords.ts";
import type { SendCommand } from "../../../modules/ovtools/other/commands.ts";
import type { HotkeyManager } from "../../../modules/ovtools/ovService/hotkeyManager.ts";

/** What a click on drawn markup does, by the name that the markup gives; each unit adds its own actions. */
export interface UserActions {
  showUserGeolocation(): void;
  openUserProfile(uin: number): void;
  /** Asks for the partner's active process again; the clicked icon turns meanwhile. */
  refreshUserProcess(icon: Element): void;
}

/** What a server error does beyond its message; a true answer ends the session. */
type ErrorAction = (params: readonly string[]) => boolean | undefined;

export type RightsHook = () => void;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /**
     * The road to the server. A command is its code, the session id and the arguments, optionally with the lock marker in
     * front and the function that takes the answer at the end.
     */
    SendCMDToServer: SendCommand;
    /** Takes everything that arrives: a code and its data. */
    ProcessCMD(command: [code: string, data: unknown]): void;

    /** Runs whenever the user's rights arrive. By convention the name is "setRights" and the unit's name. */
    registerRightsCheck(name: string, hook: RightsHook): void;
    checkAbilityByRights(name?: string): void;

    /** The name that the user directory knows. */
    getDisplayName(uin: number): string;
    userActions: UserActions;

    /** The window's one manager of hot keys. */
    hotKeyDispatcher: HotkeyManager;

    /** Size of the visible viewport. */
    wndSize: { width: number; height: number };

    /** By error number of the server. */
    ErrorActions: Record<number, ErrorAction>;
    /** What a failure means that the host reports by itself, by its code; one without an entry is told in passing. */
    HostErrors: Record<number, (error: HostError) => void>;

    /** Whether the partner of the open private dialog has an avatar. */
    needFoto: boolean;
    /** The login form is not on screen. */
    loginFormHidden: boolean;
    /** The computer is asleep. */
    systemSuspened: boolean;
    /** The exit confirmation is open. */
    exitConfirmWindow: boolean;
  }
}
