import type { clientCommands } from "../../../client/modules/cmd/clientCommands.ts";
import type { ClientConnect } from "../ovconnect.ts";

/** What the page gives a command: texts, and booleans for the exact texts "true" and "false". */
export type Argument = string | boolean | number | undefined;

/**
 * How a command's arguments become its payload: the members of a record in their order on the wire, each with the number
 * of its argument, counted from 1.
 *
 *     Name=2          the argument as it came; a missing one leaves the member out
 *     Name=2?         left out when empty
 *     Name=2#         as a whole number
 *     Name=2$         as a text, for what people type: "true" may be a name or a password
 *     Name=2|false    this JSON value in place of an empty, missing or false argument
 *     Name=true       always this JSON value
 *
 * The row "1" writes the first argument as it is: a JSON text that the page has prepared. An empty row has no payload.
 * Rows that need more are functions; one that gives nothing sends nothing.
 */
export type CommandRow = string | RowBuilder;
export type RowBuilder = (args: readonly Argument[], connection: ClientConnect) => object | string | undefined;
export type CommandRows = { [Name in keyof typeof clientCommands]?: CommandRow };

/** The payload that a row makes of the arguments. */
export function fill(row: string, args: readonly Argument[]): string {
  if (row === "") return "";
  if (row === "1") return String(args[0] ?? "");
  return JSON.stringify(Object.fromEntries(row.split(" ").map((text) => member(text, args))));
}

function member(text: string, args: readonly Argument[]): [name: string, value: unknown] {
  const [, name = "", place = "", conversion = "", value = ""] = /^(\w+)=(\d*)([?#$|]?)(.*)$/.exec(text) ?? [];
  if (!place) return [name, JSON.parse(value)];
  const argument = args[Number(place) - 1];
  if (conversion === "?") return [name, argument || undefined];
  if (conversion === "#") return [name, wholeNumber(argument)];
  if (conversion === "$") return [name, argument?.toString()];
  if (conversion === "|") return [name, argument || JSON.parse(value)];
  return [name, argument];
}

/** The number that a text begins with. A text without one gives NaN, which JSON writes as null. */
export const wholeNumber = (value: Argument): number => Number.parseInt(String(value), 10);
