// Unit tests lie beside their files; tests of the whole program lie in `tests`.
import { defineConfig } from "vitest/config";

const UNIT_FOLDERS = ["packages", "src", "pages", "services", "scripts"];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: UNIT_FOLDERS.map((folder) => `${folder}/**/*.test.{ts,tsx}`),
          exclude: ["**/node_modules/**", "**/*.browser.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 15_000 } },
        },
      },
      {
        test: {
          name: "program",
          include: ["tests/**/*.test.ts", "src/**/*.browser.test.ts", "pages/**/*.browser.test.ts"],
          exclude: ["**/node_modules/**", "tests/installed/**"],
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
