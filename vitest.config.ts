// Unit tests lie beside their files; tests of the whole program lie in `tests`.
import { defineConfig } from "vitest/config";
import { NODE_FLAGS } from "./src/host/node-flags.ts";

const UNIT_FOLDERS = ["packages", "src", "pages", "services", "scripts"];
/** They open no browser and mostly wait, so they run with the unit tests. */
const WAITING = ["feishu", "text-bots", "unsent"].map((name) => `tests/bots/${name}.test.ts`);
/** The tests' processes start like the program's, so that their threads find their code translated. */
const LIKE_THE_PROGRAM = { execArgv: NODE_FLAGS, globalSetup: "tests/prepare-threads.ts" };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...LIKE_THE_PROGRAM,
          name: "unit",
          include: [...UNIT_FOLDERS.map((folder) => `${folder}/**/*.test.{ts,tsx}`), ...WAITING],
          exclude: ["**/node_modules/**", "**/*.browser.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 15_000 } },
        },
      },
      {
        test: {
          ...LIKE_THE_PROGRAM,
          name: "program",
          include: ["tests/**/*.test.ts", "src/**/*.browser.test.ts", "pages/**/*.browser.test.ts"],
          exclude: ["**/node_modules/**", "tests/installed/**", ...WAITING],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
          maxWorkers: 4,
        },
      },
      {
        test: {
          name: "installed",
          include: ["tests/installed/*.test.ts"],
          testTimeout: 600_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 15_000 } },
        },
      },
    ],
  },
});
