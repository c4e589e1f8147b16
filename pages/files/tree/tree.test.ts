import { expect, test, vi } from "vitest";
import { outermostPaths, TreeModel } from "./tree-model.ts";
import { getAncestorDirectories, normalizePathKey, rankFileSearchResults } from "./tree-paths.ts";

/** Names that end with a slash are folders. */
async function openTree(disk: Record<string, string[] | Error | Promise<string[]>>) {
  const model = new TreeModel();
  const list = async (folder: string) => {
    const names = await disk[folder]!;
    if (names instanceof Error) throw names;
    return names.map((name) => ({ name, path: `${folder}/${name.replace("/", "")}`, isDirectory: name.endsWith("/") }));
  };
  await model.reload({ roots: [{ path: "/p", scope: "project" }], list, exists: async (path) => path in disk });
  const row = (path: string) => model.getView().rows.find(({ entry }) => entry.path === path)!;
  const shown = () => model.getView().rows.map(({ entry, isEmptyMark }) => (isEmptyMark ? "(empty)" : entry.path));
  return { model, row, shown };
}

test("the selection only contains visible entries, and a closed folder is updated when it is opened", async () => {
  const disk = { "/p": ["x", "a/"], "/p/a": ["b/"], "/p/a/b": ["1", "2"] };
  const { model, row, shown } = await openTree(disk);
  expect((await model.reveal("/p/a/b/2", () => true))?.depth).toBe(2);
  model.select(["/p/x", "/p/a/b/1", "/p/a/b/2"]);
  disk["/p/a/b"] = ["2"];
  await model.reload();
  expect(model.getView().selection).toEqual(["/p/x", "/p/a/b/2"]);
  await model.setOpen(row("/p/a").entry, false);
  expect(model.getView().selection).toEqual(["/p/x"]);

  Object.assign(disk, { "/p": ["第10次", "第2次", "a/"], "/p/a/b": ["3"] });
  await model.reload();
  await model.setOpen(row("/p/a").entry, true);
  expect(shown()).toEqual(["/p/a", "/p/a/b", "/p/a/b/3", "/p/第2次", "/p/第10次"]);
});

test("a folder that can't be listed isn't shown as empty, and a late response doesn't replace a newer one", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const disk: Parameters<typeof openTree>[0] = { "/p": ["a/"], "/p/a": new Error("no rights") };
  const { model, row, shown } = await openTree(disk);
  await model.setOpen(row("/p/a").entry, true);
  expect([shown(), row("/p/a").hasFailed]).toEqual([["/p/a"], true]);
  const isEmpty = async (root: string[] | Error) => (await openTree({ "/p": root })).model.getView().isEmpty;
  expect([await isEmpty([]), await isEmpty(new Error("no rights"))]).toEqual([true, false]);

  const late = Promise.withResolvers<string[]>();
  disk["/p/a"] = late.promise;
  const opening = model.setOpen(row("/p/a").entry, true);
  disk["/p/a"] = ["new"];
  await model.reload();
  late.resolve(["old"]);
  await opening;
  expect([shown(), row("/p/a").hasFailed]).toEqual([["/p/a", "/p/a/new"], false]);
});

test("an attached folder that was deleted isn't shown as empty", async () => {
  const model = new TreeModel();
  const root = { path: "/资料", scope: "session" as const, showSelf: true };
  const source = { roots: [root], list: async () => [], exists: async () => true };
  await model.reload(source);
  const entry = () => model.getView().rows[0]!.entry;
  await model.setOpen(entry(), true);
  expect([model.getView().rows.length, entry().isGone]).toEqual([2, false]);
  await model.reload({ ...source, exists: async () => false });
  expect([model.getView().rows.length, entry().isGone]).toEqual([1, true]);
});

test("entries inside a selected folder aren't handled twice", () => {
  expect(outermostPaths(["/p/a/1", "/p/a", "/p/ab"])).toEqual(["/p/a", "/p/ab"]);
});

test("handles the paths of Windows and of other systems", () => {
  expect(["C:\\Users\\A\\", "C:\\", "/", "/Users/A/", "\\\\server\\x\\"].map(normalizePathKey)).toEqual([
    "c:/users/a",
    "c:/",
    "/",
    "/Users/A",
    "/server/x",
  ]);
  expect([...getAncestorDirectories("C:\\w\\", "C:\\w\\a\\b\\c.txt")]).toEqual(["C:\\w\\a", "C:\\w\\a\\b"]);
  expect([...getAncestorDirectories("/w", "/wx/a/b")]).toEqual([]);
});

test("names that start with the query come first, then folders, then short paths", () => {
  const order = ["reports", "report.md", "docs/report.md", "my-report.md"];
  const entries = order.toReversed().map(
    (path) =>
      ({
        path,
        name: path.split("/").at(-1)!,
        source: "workspace",
        type: path === "reports" ? "dir" : "file",
      }) as const,
  );
  expect(rankFileSearchResults(entries, "REP").map(({ path }) => path)).toEqual(order);
});
