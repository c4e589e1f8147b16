import { expect, test } from "vitest";
import { checkLock } from "./check-lock.ts";

test("an optional package must be locked where its user finds it", () => {
  const packages = {
    "node_modules/a": { optionalDependencies: { top: "1", own: "1", elsewhere: "1" } },
    "node_modules/top": {},
    "node_modules/a/node_modules/own": {},
    "node_modules/b/node_modules/elsewhere": {},
  };
  expect(checkLock({ packages })).toEqual([expect.stringContaining("elsewhere is not in the lock file")]);
});
