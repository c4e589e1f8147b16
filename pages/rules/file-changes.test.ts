import { expect, it } from "vitest";
import {
  addFileChanges,
  createFileChangeBadges,
  type FileChange,
  fileChangeKind,
  filterPathsInSessionScope,
  pruneRecentChanges,
} from "./file-changes.ts";

const change = (path: string, kind: FileChange["kind"], runId = "1"): FileChange => ({
  path,
  kind,
  runId,
  updatedAt: 1,
});

it("keeps a file marked as created and in its place, and puts new files first", () => {
  const changes = [change("/b", "edited"), change("/a", "created")];
  const added = [change("/A", "edited"), change("/a/", "edited", "2"), change("/c", "edited")];
  expect(addFileChanges(changes, added)).toEqual([added[2], added[0], changes[0], change("/a/", "created", "2")]);
  expect(addFileChanges(changes, added, true).map(({ path }) => path)).toEqual(["/c", "/b", "/a/"]);
  expect(fileChangeKind("Write", undefined)).toBe("edited");
});

it("marks files as created or edited, and those of the latest run", () => {
  const changes = [change("C:\\Docs\\Plan.md", "created"), change("/x/Plan.md", "edited", "2")];
  const badges = createFileChangeBadges(changes, "1");
  expect(badges("c:/docs/plan.md/")).toEqual(["Velmora生成", "本轮"]);
  expect(badges("/x/Plan.md")).toEqual(["Velmora修改"]);
  expect(badges("/x/plan.md")).toEqual([]);
});

it("decides by the session's folders whether a file belongs to it", () => {
  const scope = {
    sessionExists: true,
    sessionPath: "/works/a",
    sessionAttachedFiles: ["/notes.md"],
    workspaceAttachmentsComplete: false,
    workspaceFilesPath: "/project",
  };
  const paths = ["/works/a", "/works/a/x", "/works/ab/x", "/notes.md", "/project/x"];
  expect(filterPathsInSessionScope(paths, scope)).toEqual(["/works/a", "/works/a/x", "/notes.md"]);
  const complete = { ...scope, workspaceAttachmentsComplete: true };
  expect(filterPathsInSessionScope(["\\PROJECT\\X"], complete, true)).toEqual(["\\PROJECT\\X"]);
  expect(filterPathsInSessionScope(paths, { ...complete, sessionExists: false })).toEqual([]);
});

it("forgets marks after a minute", () => {
  const recent = new Map([
    [
      "a",
      new Map([
        ["/old", 0],
        ["/new", 50_000],
      ]),
    ],
    ["b", new Map([["/old", 0]])],
  ]);
  expect(pruneRecentChanges(recent, 60_000)).toEqual(new Map([["a", new Map([["/new", 50_000]])]]));
  expect(pruneRecentChanges(recent, 59_999)).toBe(recent);
});
