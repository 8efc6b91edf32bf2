/** The rights of the own user, the page's local storage, and what the login form remembers. */
import { ovConst } from "../../../../source/service/ovConst.ts";
import { ovService } from "../ovServices.ts";

declare module "../ovServices.ts" {
  interface OvService extends SessionMembers {}
}
type SessionMembers = typeof sessionMembers;

/** Whether the own user, or the owner of the given rights text, holds the right. */
function checkRights(right: number | string, rights?: string): boolean {
  const index = Number.parseInt(String(right), 10) - 1;
  if (Number.isNaN(index)) return false;
  return rights === undefined ? ovConst.MyRightsSet[index] === true : rights[index] === "1";
}

/**
 * The page's local storage, with every value as JSON. What is kept here is a convenience: when the storage is full or
 * switched off, the client forgets it and works on.
 */
const storage = {
  /** The stored value; null when there is none. */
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
      // A storage that is switched off holds nothing.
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

/** Remembers the login, never a password. Not to be remembered also means that the login's token is dropped. */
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

/** Forgets the remembered login; `noAutoConnect` keeps the next start from logging in by itself. */
function ClearSessionSettings(keepLogin = false, noAutoConnect = false): void {
  if (!keepLogin) storage.remove(fields.Login);
  removePasswords();
  forget();
  if (noAutoConnect) storage.put(fields.AutoRld, true);
  else storage.remove(fields.AutoRld);
}

/** A password has no place here, whoever wrote it. */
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
