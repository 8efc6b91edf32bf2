import type { clientCommands } from "../../../client/modules/cmd/clientCommands.ts";
import type { ClientConnect } from "../ovconnect.ts";

/** An argument from the page. The exact texts "true" and "false" arrive as booleans. */
export type Argument = string | boolean | number | undefined;

/**
 * How a command's payload is built from its arguments: the fields of a record in their order on the wire, each with the
 * number of its argument, counted from 1.
 *
 *     Name=2          the argument unchanged; a missing one leaves the field out
 *     Name=2?         left out when empty
 *     Name=2#         as a whole number
 *     Name=2$         as a text, for user input: "true" may be a name or a password
 *     Name=2|false    this JSON value instead of an empty, missing or false argument
 *     Name=true       always this JSON value
 *
 * The row "1" sends the first argument unchanged: a JSON text that the page has prepared. An empty row has no payload.
 * A row that needs more is a function; if it returns undefined, nothing is sent.
 */
export type CommandRow = string | RowBuilder;
export type RowBuilder = (args: readonly Argument[], connection: ClientConnect) => object | string | undefined;
export type CommandRows = { [Name in keyof typeof clientCommands]?: CommandRow };

/** Builds the payload of a row from the arguments. */
export function fill(row: string, args: readonly Argument[]): string {
  if (row === "") return "";
  if (row === "1") return String(args[0] ?? "");
  return JSON.stringify(Object.fromEntries(row.split(" ").map((text) => member(text, args))));
}

function member(text: string, args: readonly Argument[]): [name: string, value: unknown] {
  const [, name = "", position = "", conversion = "", value = ""] = /^(\w+)=(\d*)([?#$|]?)(.*)$/.exec(text) ?? [];
  if (!position) return [name, JSON.parse(value)];
  const argument = args[Number(position) - 1];
  if (conversion === "?") return [name, argument || undefined];
  if (conversion === "#") return [name, wholeNumber(argument)];
  if (conversion === "$") return [name, argument?.toString()];
  if (conversion === "|") return [name, argument || JSON.parse(value)];
  return [name, argument];
}

/** Returns the number at the beginning of a text. Without one, returns NaN, which JSON writes as null. */
export const wholeNumber = (value: Argument): number => Number.parseInt(String(value), 10);
