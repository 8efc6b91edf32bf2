import { createInterface } from "node:readline";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../core/client/modules/cmd/cmd.ts";
import type { DemoServer } from "./control.ts";

type Words = string[];

interface ConsoleCommand {
  usage: string;
  run(server: DemoServer, words: Words): void;
}

const commands: Record<string, ConsoleCommand> = {
  say: {
    usage: "say maya ann Hello there        a message; a number instead of the second name is a conference",
    run: (server, [from = "", to = "", ...text]) =>
      void server.say(from, /^\d+$/.test(to) ? Number(to) : to, text.join(" ")),
  },
  announce: {
    usage: "announce ingrid Who comes to the party?        a broadcast that everybody has to answer",
    run: (server, [from = "", ...text]) => server.announce(from, text.join(" ")),
  },
  push: {
    usage:
      'push ann sc_tech_message {"ID":2,"Place":1,"Text":"Hi"}        any command of the server ("all" for everybody)',
    run: (server, [login, name = "", ...json]) => {
      const payload = json.length ? (JSON.parse(json.join(" ")) as object) : undefined;
      server.push(login === "all" ? undefined : login, codeOf(name, "sc_") as ServerCommandCode, payload);
    },
  },
  deny: {
    usage: "deny ann 145 23        takes these rights from her, and gives all others back",
    run: (server, [login = "", ...rights]) => server.deny(login, ...rights.map(Number)),
  },
  cut: {
    usage: "cut ann        breaks the connection; without a name, all of them",
    run: (server, [login]) => server.cut(login),
  },
  late: {
    usage: "late cs_private_msg 3000        handles the next one that many milliseconds late",
    run: (server, [name = "", time]) => server.delay(codeOf(name, "cs_") as ClientCommandCode, Number(time)),
  },
  lose: {
    usage: "lose cs_private_msg 2        loses the next two",
    run: (server, [name = "", times = "1"]) => server.lose(codeOf(name, "cs_") as ClientCommandCode, Number(times)),
  },
  refuse: {
    usage: "refuse cs_private_msg 279        refuses the next one with this error",
    run: (server, [name = "", error]) => server.refuse(codeOf(name, "cs_") as ClientCommandCode, Number(error)),
  },
  flood: {
    usage: "flood maya ann 100 1000        a thousand messages, a hundred a second",
    run: (server, [from = "", to = "", pace, count]) => {
      void server.flood(from, /^\d+$/.test(to) ? Number(to) : to, Number(pace), Number(count));
    },
  },
};

function codeOf(name: string, family: "cs_" | "sc_"): string {
  const code = name.startsWith(family) ? (CMD as Record<string, unknown>)[name] : undefined;
  if (typeof code !== "string") throw new Error(`there is no command "${name}"`);
  return code;
}

/** Reads commands from the terminal and runs them on the server. */
export function readCommands(server: DemoServer): void {
  const lines = createInterface({ input: process.stdin });
  server.atClose(() => lines.close());
  lines.on("line", (line) => {
    const [name = "", ...words] = line.trim().split(/\s+/);
    if (!name) return;
    try {
      if (Object.hasOwn(commands, name)) commands[name]?.run(server, words);
      else
        console.log(
          Object.values(commands)
            .map(({ usage }) => usage)
            .join("\n"),
        );
    } catch (error) {
      console.log(error instanceof Error ? error.message : error);
    }
  });
}
