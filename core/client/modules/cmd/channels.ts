import type { ECMD } from "./ecmd.ts";

/** Every command that the page can give the host, with the arguments that follow its code on "ce_CMD". */
export interface HostCommands {
  [ECMD.ce_get_server_list]: [];
}

/** Every message of the host on "ec_CMD", with the data that follows its code. */
export interface HostMessages {
  [ECMD.ec_complete_command]: { Cmd: keyof HostCommands };
}

export type HostCommand = { [C in keyof HostCommands]: [code: C, ...args: HostCommands[C]] }[keyof HostCommands];
export type HostMessage = { [C in keyof HostMessages]: [code: C, data: HostMessages[C]] }[keyof HostMessages];
