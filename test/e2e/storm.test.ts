import { test } from "node:test";
import { storm } from "./fixtures/storm.ts";

test("keeps each text in one place in a storm of cuts, restarts and kills", () => storm(40));
