import { resolve } from "node:path";
import { expect, test, vi } from "vitest";
import { createShell } from "./shell.ts";

test("says when no program can show a folder", async () => {
  const shell = createShell({
    browser: { openBeside: () => false },
    run: async () => ({ code: 1, output: "" }),
    scheme: { prefersDark: () => false, onChange: () => () => {} },
    platform: "linux",
  });
  vi.stubEnv("PATH", "");
  await expect(shell.showInFolder("/gone/a.txt")).rejects.toThrow();
  vi.unstubAllEnvs();
});

test("Windows marks a file with a comma and blanks in one window, although Explorer ends with code 1", async () => {
  const run = vi.fn(async () => ({ code: 1, output: "" }));
  const shell = createShell({
    browser: { openBeside: () => false },
    run,
    scheme: { prefersDark: () => false, onChange: () => () => {} },
    platform: "win32",
  });
  const file = resolve("/a b/1,2.txt");
  await shell.showInFolder(file);
  expect(run).toHaveBeenCalledExactlyOnceWith(
    "explorer.exe",
    [`/select,"${file}"`],
    expect.objectContaining({ verbatim: true }),
  );
});
