/** The user's rights, the page's local storage, and the remembered login. */
import { ovConst } from "../../../../source/service/ovConst.ts";
import { ovService } from "../ovServices.ts";

declare module "../ovServices.ts" {
  interface OvService extends SessionMembers {}
}
type SessionMembers = typeof sessionMembers;

/** Whether the user has the right. With `rights`, checks that string of another user instead. */
function checkRights(right: number | string, rights?: string): boolean {
  const index = Number.parseInt(String(right), 10) - 1;
  if (Number.isNaN(index)) return false;
  return rights === undefined ? ovConst.MyRightsSet[index] === true : rights[index] === "1";
}

/**
 * The page's local storage, with JSON values. Errors are ignored, for example if the storage is full or disabled: it
 * only contains data that the client can do without.
 */
const storage = {
  /** Returns the stored value, or null. */
  get(key: string): unknown {
    try {
      return JSON.parse(localStorage.getItem(key) ?? "null");
    } catch {
      return null;
    }
  },
  put(key: string, value: unknown): void {
    try {
      localStorage.setItem(key, JSON.stringify(value));
    } catch (error) {
      console.warn(`"${key}" was not stored: ${error}`);
    }
  },
  remove(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {
      // A disabled storage is empty anyway.
    }
  },
  size(): { keys: number; chars: number } {
    try {
      return { keys: localStorage.length, chars: JSON.stringify(localStorage).length };
    } catch {
      return { keys: 0, chars: 0 };
    }
  },
};

const fields = ovConst.storageFields;

/** Stores the login name, but never a password. Without `remember`, the token for the automatic login is deleted. */
function SaveSessionSettings(login: string, remember = false): void {
  storage.put(fields.Login, login);
  removePasswords();
  if (remember) storage.put(fields.Rm, true);
  else forget();
}

function LoadSessionSettings(): { login: string; rm: boolean } {
  return {
    login: String(storage.get(fields.Login) ?? ""),
    rm: ovService.convertIntToBool(storage.get(fields.Rm)),
  };
}

/** Deletes the remembered login. With `noAutoConnect`, the next start doesn't log in automatically. */
function ClearSessionSettings(keepLogin = false, noAutoConnect = false): void {
  if (!keepLogin) storage.remove(fields.Login);
  removePasswords();
  forget();
  if (noAutoConnect) storage.put(fields.AutoRld, true);
  else storage.remove(fields.AutoRld);
}

/** Passwords must not stay in the local storage, even if something else has stored them there. */
function removePasswords(): void {
  storage.remove(fields.Pwd);
  storage.remove(fields.ServPwd);
}

function forget(): void {
  storage.remove(fields.Rm);
  const { reconnectToken } = ovService as { reconnectToken?: { drop(where: string): void } };
  reconnectToken?.drop(ovConst.reconnectTokenWhere);
}

export const sessionMembers = {
  checkRights,
  storage,
  SaveSessionSettings,
  LoadSessionSettings,
  ClearSessionSettings,
};
