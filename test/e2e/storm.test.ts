import { test } from "node:test";
import { storm } from "./fixtures/storm.ts";

test("in a storm of cuts, restarts and kills each text is in one place", () => storm(40));
