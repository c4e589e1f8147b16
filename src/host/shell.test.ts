import { resolve } from "node:path";
import { expect, test, vi } from "vitest";
import { createShell } from "./shell.ts";

test("Windows marks a file with a comma and blanks in one window, although Explorer ends with code 1", async () => {
  const run = vi.fn(async () => ({ code: 1, output: "" }));
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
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
  // If the folder itself were opened as well, that would fail here and be logged.
  expect(warn).not.toHaveBeenCalled();
});
