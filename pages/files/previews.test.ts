import { afterEach, expect, it, vi } from "vitest";
import {
  getCachedPreviewContent,
  invalidateFilePreviewCache,
  type PreviewContentKey,
  setCachedPreviewContent,
} from "./preview-contents.ts";
import { resolvePreviewCacheKey, shownPath } from "./preview-paths.ts";
import { buildResultExcerpt } from "./result-excerpt.ts";

afterEach(() => vi.useRealTimers());

const key = (filePath: string, more: Partial<PreviewContentKey> = {}): PreviewContentKey => ({
  sessionId: "s",
  kind: "preview",
  filePath,
  version: 1,
  location: "",
  ...more,
});
const entry = { oldContent: "", newContent: "text" };

it("removes the content that wasn't used for the longest time", () => {
  for (let index = 0; index < 50; index++) setCachedPreviewContent(key(`${index}`), entry);
  getCachedPreviewContent(key("0"));
  setCachedPreviewContent(key("50"), entry);
  expect(["0", "1", "50"].map((path) => getCachedPreviewContent(key(path)) !== undefined)).toEqual([true, false, true]);
});

it("removes the previews of a file for every version, but not its changes", () => {
  const keys = [key("a"), key("a", { version: 2 }), key("a", { kind: "diff" }), key("ab")];
  for (const each of keys) setCachedPreviewContent(each, entry);
  invalidateFilePreviewCache("s", "a");
  expect(keys.map((each) => getCachedPreviewContent(each) !== undefined)).toEqual([false, false, true, true]);
});

it("doesn't use a URL that may have expired", () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  setCachedPreviewContent(key("a.pdf"), { ...entry, pdfSrc: "http://x" });
  setCachedPreviewContent(key("a.md"), entry);
  vi.advanceTimersByTime(50 * 60_000 + 1);
  expect(getCachedPreviewContent(key("a.pdf"))).toBeUndefined();
  expect(getCachedPreviewContent(key("a.md"))).toBe(entry);
});

it.each([
  ["/a/b/../c.md", "/a/c.md"],
  ["/a/./c.md", "/a/c.md"],
  ["/a//c.md", "/a/c.md"],
  ["/../x.md", "/x.md"],
  ["../x.md", "../x.md"],
  ["C:\\Docs\\Notes.md", "c:docs/notes.md"],
  ["c:/docs/notes.md", "c:docs/notes.md"],
  ["\\\\Server\\share\\A.md", "//server/share/a.md"],
  ["/Work/Notes.md", "/Work/Notes.md"],
])("the cache key of %s is %s", (filePath, name) => expect(resolvePreviewCacheKey({ filePath })).toBe(name));

it("resolves a relative path from the first folder that is given", () => {
  const places = { basePaths: ["", " ", "/Repo/"], gitRoot: "/git", dirPath: "/dir" };
  expect(resolvePreviewCacheKey({ filePath: "a.md", ...places })).toBe("/Repo/a.md");
  expect(resolvePreviewCacheKey({ filePath: "A.md", dirPath: "C:\\Dir" })).toBe("c:dir/a.md");
});

it.each([
  ["a.CSV", 'a,"b", c\r\n\r\n1,2,3', "a | b | c\n1 | 2 | 3"],
  ["a.md", "## 标题\n- **要点** `x`\n> 引用", "标题\n要点 x\n引用"],
  ["a.txt", "# 1\n2\n3\n4\n5\n6\n7", "# 1\n2\n3\n4\n5\n6"],
])("creates an excerpt of %s", (path, text, excerpt) => {
  expect(buildResultExcerpt(path, text)).toBe(excerpt);
});

it("shows a path relative to the workspace", () => {
  const basePaths = ["/home/lin/网站", "/home/lin/网站/src"];
  const shown = (filePath: string) => shownPath({ filePath, dirPath: "/home/lin/网站/src", basePaths });
  expect(["/home/lin/网站/src/a.ts", "src/a.ts", "/home/lin/网站2/a.ts"].map(shown)).toEqual([
    "src/a.ts",
    "src/a.ts",
    "/home/lin/网站2/a.ts",
  ]);
});
