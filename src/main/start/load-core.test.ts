import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";

/** Tells the most modules that are loaded without a pause. */
const SCRIPT = `
  import { registerHooks } from "node:module";
  let count = 0;
  let most = 0;
  registerHooks({ load: (url, context, next) => (count++, next(url, context)) });
  const startPart = () => {
    most = Math.max(most, count);
    count = 0;
    setImmediate(startPart);
  };
  const { loadCore } = await import(${JSON.stringify(new URL("load-core.ts", import.meta.url).href)});
  startPart();
  await loadCore();
  startPart();
  console.log(most);
  process.exit();
`;

test("the core is loaded in small parts, so that the browser gets answers in between", () => {
  const most = execFileSync(process.execPath, ["--input-type=module", "--eval", SCRIPT], { encoding: "utf8" });
  expect(Number(most)).toBeLessThan(150);
});
