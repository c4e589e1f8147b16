import { createStore } from "jotai";
import { expect, it, vi } from "vitest";
import { createClipboardFile, uniqueAttachmentName } from "./clipboard-file.ts";
import { saveDropToWorkspace } from "./workspace-drop.ts";

it.each([
  ["a.png", ["a.png", "a-1.png"], "a-2.png"],
  [".env", [".env"], ".env-1"],
  ["notes", [], "notes"],
])("renames %j if %j are taken", (name, taken, expected) => {
  expect(uniqueAttachmentName(name, taken)).toBe(expected);
});

it.each([
  ["# 标题\n正文", "md"],
  ["| a | b |\n|---|---|\n| 1 | 2 |", "md"],
  ["见 [这里](a.md)", "md"],
  ["第一段。\n\n第二段：3.5 元 - 便宜", "txt"],
])("saves %j as a .%s file", (text, extension) => {
  const file = createClipboardFile(text, [], new Date(2026, 3, 12, 9, 5, 7));
  expect(file).toMatchObject({ filename: `clipboard-20260412-090507.${extension}`, size: Buffer.byteLength(text) });
});

it("copies dropped folders with all their files, in each form that browsers use", async () => {
  const fileEntry = (name: string) => ({
    name,
    isFile: true,
    file: (take: (file: File) => void) => take(new File(["x"], name)),
  });
  const folderEntry = (name: string, ...batches: object[][]) => ({
    name,
    isFile: false,
    createReader: () => ({ readEntries: (take: (batch: object[]) => void) => take(batches.shift() ?? []) }),
  });
  const inner = folderEntry("图", [fileEntry("c.png")]);
  const entries = [folderEntry("资料", [fileEntry("a.md")], [fileEntry("b.md"), inner]), fileEntry("单.txt")];
  const saveFilesToWorkspaceFiles = vi.fn(async () => []);
  vi.stubGlobal("pageBridge", { saveFilesToWorkspaceFiles });
  vi.stubGlobal(
    "FileReader",
    class {
      result = "data:;base64,eA==";
      onload = () => {};
      readAsDataURL = () => queueMicrotask(() => this.onload());
    },
  );
  const data = { items: entries.map((entry) => ({ webkitGetAsEntry: () => entry })), files: [] };
  await saveDropToWorkspace(createStore(), "p", data as unknown as DataTransfer);
  const files = ["资料/a.md", "资料/b.md", "资料/图/c.png", "单.txt"].map((filename) => ({ filename, data: "eA==" }));
  expect(saveFilesToWorkspaceFiles).toHaveBeenCalledExactlyOnceWith({ workspaceSlug: "p", files });
});
