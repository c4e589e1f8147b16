// A data root whose skill library has been set up, with the default workspace, for each test of a file.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, vi } from "vitest";
import { writeSkillLibraryMigrationState } from "../skills/library-state.ts";
import { setInstallationFacts } from "../storage/installation-paths.ts";
import { useTestDataRoot as installTestDataRoot } from "../storage/test-data-root.ts";
import { ensureDefaultWorkspace } from "../workspace-setup/workspace-lifecycle.ts";

export function withTestLibrary() {
  let remove: () => void;
  const library = {
    root: "",
    /** Below the data root; gives the file's folder. */
    write(path: string, content: string | Buffer): string {
      const file = join(library.root, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, content);
      return dirname(file);
    },
    setReady: (isReady: boolean) =>
      writeSkillLibraryMigrationState({
        version: 1,
        status: isReady ? "done" : "in-progress",
        startedAt: 1,
        installed: [],
        moves: [],
      }),
  };
  beforeEach(() => {
    for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
    ({ root: library.root, remove } = installTestDataRoot());
    setInstallationFacts({
      packaged: false,
      homeFolder: library.root,
      resourcesFolder: join(library.root, "resources"),
    });
    ensureDefaultWorkspace();
    library.setReady(true);
  });
  afterEach(() => {
    vi.restoreAllMocks();
    remove();
  });
  return library;
}
