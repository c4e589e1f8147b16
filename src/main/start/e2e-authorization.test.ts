import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { authorizeVelmoraE2eRuntime } from "./e2e-authorization.ts";

test("an installed program runs as a test only on a throw-away folder", () => {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), "velmora-packaged-smoke-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const start = (packaged: boolean, changes: NodeJS.ProcessEnv) => () =>
    authorizeVelmoraE2eRuntime(packaged, {
      VELMORA_E2E: "1",
      VELMORA_E2E_DATA_DIR: folder,
      VELMORA_E2E_DATA_MODE: "production",
      VELMORA_E2E_ALLOW_PACKAGED: "1",
      ...changes,
    });
  expect(start(true, {})).not.toThrow();
  expect(start(false, { VELMORA_E2E_DATA_DIR: "/anywhere", VELMORA_E2E_ALLOW_PACKAGED: "" })).not.toThrow();
  expect(start(false, { VELMORA_E2E_DATA_DIR: "here" })).toThrow("必须是绝对路径");
  expect(start(false, { VELMORA_E2E_DATA_MODE: "other" })).toThrow("只允许 development 或 production");
  expect(start(true, { VELMORA_E2E_ALLOW_PACKAGED: "" })).toThrow("PACKAGED_E2E_NOT_AUTHORIZED");
  expect(start(true, { VELMORA_E2E_DATA_MODE: "development" })).toThrow("PRODUCTION_DATA_MODE");
  for (const other of [tmpdir(), "/usr"]) {
    expect(start(true, { VELMORA_E2E_DATA_DIR: other })).toThrow("PACKAGED_E2E_DATA_DIR_NOT_ISOLATED");
  }
});
