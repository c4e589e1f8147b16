// Attachments, file dialogs and dropped files.
import { mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join, normalize } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import { readAttachmentAsBase64, saveAttachment } from "../files/attachments.ts";
import { writeWorkspaces } from "../workspaces/workspace-index.ts";
import { saveFilesToAgentSession, saveFilesToWorkspaceFiles } from "./dropped-files.ts";
import { openFileDialog, openFileOrFolderDialog } from "./file-pickers.ts";
import { getMimeType, SUGGESTED_EXTENSIONS } from "./media-types.ts";
import { openTestSessions, workspace } from "./test-sessions.ts";

beforeEach(() => {
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});

const toBase64 = (text: string) => Buffer.from(text).toString("base64");
/** As long as 100 MB of bytes, without having them. */
const TOO_LARGE = { length: 139_810_136 } as unknown as string;

test("an attachment comes back, and no path leads to files elsewhere", () => {
  using place = openTestSessions();
  const input = { conversationId: "c1", filename: "Report.PDF", mediaType: "application/pdf", data: toBase64("text") };
  const { attachment } = saveAttachment(input);
  expect(attachment).toMatchObject({ localPath: `c1/${attachment.id}.PDF`, size: 4 });
  expect(readAttachmentAsBase64(attachment.localPath)).toBe(input.data);
  expect(readAttachmentAsBase64(join(place.root, "attachments", attachment.localPath))).toBe(input.data);
  expect(saveAttachment({ ...input, filename: ".env" }).attachment.localPath).toMatch(/\.bin$/);

  writeFileSync(join(place.root, "settings.json"), "{}");
  symlinkSync("/etc/hostname", join(place.root, "attachments", "link"));
  const outside = ["../settings.json", "link", "/etc/hostname", `${place.root}-other/a`];
  for (const path of outside) expect(() => readAttachmentAsBase64(path)).toThrow("附件路径不在安全目录内");
  for (const conversationId of ["", "..", "a/b"]) expect(() => saveAttachment({ ...input, conversationId })).toThrow();
  expect(() => saveAttachment({ ...input, data: TOO_LARGE })).toThrow("超过 100MB");
});

test("chosen files are read, passed by their path, or named as unreadable", async () => {
  using place = openTestSessions();
  const { dialogs } = createFakeHost();
  const path = (name: string) => join(place.project, name);
  writeFileSync(path("a.md"), "text");
  writeFileSync(path("film.mov"), "");
  truncateSync(path("film.mov"), 150 * 1024 * 1024);
  mkdirSync(path("folder"));
  const chosen = ["a.md", "film.mov", "folder", "gone.txt"].map(path);
  dialogs.answers.open.push(chosen, chosen);
  const files = [{ filename: "a.md", mediaType: "text/markdown", data: toBase64("text"), size: 4 }];
  const large = {
    filename: "film.mov",
    mediaType: "application/octet-stream",
    size: 157_286_400,
    path: path("film.mov"),
  };
  expect(await openFileDialog(dialogs)).toEqual({
    files,
    largeFiles: [large],
    skippedFiles: [
      expect.objectContaining({ message: "不是普通文件" }),
      expect.objectContaining({ filename: "gone.txt" }),
    ],
  });
  dialogs.answers.message.push(1);
  const picked = await openFileOrFolderDialog(dialogs);
  expect(picked.directories).toEqual([{ name: "folder", path: path("folder") }]);
  expect(await openFileOrFolderDialog(dialogs)).toEqual({ files: [], directories: [] });
  expect([getMimeType("PNG"), getMimeType(".et"), SUGGESTED_EXTENSIONS.length]).toEqual([
    "image/png",
    "application/vnd.ms-excel",
    43,
  ]);
});

test("dropped files never replace others, and their names never lead out", async () => {
  using place = openTestSessions();
  const keepProjectAt = (projectRootPath: string) => writeWorkspaces([{ ...workspace, projectRootPath }]);
  keepProjectAt(place.project);
  const file = (filename: string, text = filename) => ({ filename, data: toBase64(text) });
  const names = ["report.pdf", "img/a.png", "img/.env", "archive.tar.gz", "v1.0/README", `${"长".repeat(83)}.docx`];
  const numbered = [
    "report-1.pdf",
    "img/a-1.png",
    "img/.env-1",
    "archive.tar-1.gz",
    "v1.0/README-1",
    `${"长".repeat(82)}-1.docx`,
  ];
  const expected = [...names, ...numbered].map((name) => normalize(name));
  const inSession = {
    workspaceSlug: workspace.slug,
    sessionId: "s1",
    files: [...names, ...names].map((name) => file(name)),
  };
  expect(saveFilesToAgentSession(inSession).map(({ filename }) => filename)).toEqual(expected);
  const saved = await saveFilesToWorkspaceFiles(inSession);
  expect(saved.map(({ filename }) => filename)).toEqual(expected);
  expect(readFileSync(saved[names.length]!.targetPath, "utf8")).toBe("report.pdf");

  const long = { ...inSession, files: [file(`${"远".repeat(200)}.docx`)] };
  const fitting = `${"远".repeat(process.platform === "linux" ? 83 : 200)}.docx`;
  expect(saveFilesToAgentSession(long).map(({ filename }) => filename)).toEqual([fitting]);

  for (const name of ["../a", "a/../../b", "/etc/a", "C:\\a", "..\\a", "", "."]) {
    const input = { ...inSession, files: [file("new.txt"), file(name)] };
    expect(() => saveFilesToAgentSession(input)).toThrow("项目文件名不安全");
    await expect(saveFilesToWorkspaceFiles(input)).rejects.toThrow("项目文件名不安全");
  }
  expect(readdirSync(place.project)).not.toContain("new.txt");
  symlinkSync(dirname(place.project), join(place.project, "link"));
  const throughLink = { ...inSession, files: [file("link/deep/a.txt")] };
  await expect(saveFilesToWorkspaceFiles(throughLink)).rejects.toThrow("项目文件名不安全");

  const withLarge = { ...inSession, files: [{ filename: "b.txt", data: TOO_LARGE }, file("b.txt")] };
  expect(saveFilesToAgentSession(withLarge).map(({ filename }) => filename)).toEqual(["b-1.txt"]);
  expect((await saveFilesToWorkspaceFiles(withLarge)).map(({ filename }) => filename)).toEqual(["b.txt"]);

  keepProjectAt("/gone");
  await expect(saveFilesToWorkspaceFiles(inSession)).rejects.toMatchObject({
    code: "local_project_root_unavailable",
    details: ["目录状态: missing"],
  });
});
