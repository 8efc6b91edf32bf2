import type { HostError } from "../../../modules/cmd/channelRecords.ts";
import type { SendCommand } from "../../../modules/ovtools/other/commands.ts";
import type { HotkeyManager } from "../../../modules/ovtools/ovService/hotkeyManager.ts";

/** Actions for clicks in rendered markup, which calls them by name. Each unit adds its own. */
export interface UserActions {
  showUserGeolocation(): void;
  openUserProfile(uin: number): void;
  /** Requests the partner's active process again, and spins the clicked icon meanwhile. */
  refreshUserProcess(icon: Element): void;
}

/** Runs when the server reports an error, in addition to its message. Returning true ends the session. */
type ErrorAction = (params: readonly string[]) => boolean | undefined;

export type RightsHook = () => void;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /**
     * Sends a command to the server: its code, the session ID and the arguments, optionally with the lock marker first
     * and a callback for the answer last.
     */
    SendCMDToServer: SendCommand;
    /** Handles an incoming command. */
    ProcessCMD(command: [code: string, data: unknown]): void;

    /**
     * Registers a callback that runs whenever the user's rights arrive. By convention, its name is "setRights" followed
     * by the name of the unit.
     */
    registerRightsCheck(name: string, hook: RightsHook): void;
    checkAbilityByRights(name?: string): void;

    /** Returns the name from the user directory, or an empty string. */
    getDisplayName(uin: number): string;
    userActions: UserActions;

    hotKeyDispatcher: HotkeyManager;

    /** Size of the viewport. */
    wndSize: { width: number; height: number };

    /** By the server's error number. */
    ErrorActions: Record<number, ErrorAction>;
    /**
     * Handlers for errors that the host reports on its own, by error code. Errors without a handler are shown as a
     * toast.
     */
    HostErrors: Record<number, (error: HostError) => void>;

    /** Whether the partner of the open private dialog has an avatar. */
    needFoto: boolean;
    loginFormHidden: boolean;
    /** Whether the computer is asleep. */
    systemSuspened: boolean;
    /** Whether the confirmation before quitting is open. */
    exitConfirmWindow: boolean;
  }
}
