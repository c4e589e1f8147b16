import { expect, test } from "vitest";
import { findWorkspaceFolder } from "./renamed-paths.ts";

test.each([
  ["below a home with a blank", "/Users/lin wang/.velmora/a", "/Users/lin wang", "/", "图.png: "],
  ["on Windows", "C:\\Users\\lin wang\\.velmora\\new", "C:\\Users\\lin wang", "\\", "图.png: "],
  ["outside of the home, which is named before it", "/data/velmora", "/home/lin", "/", "/home/lin/a.txt\n- 图.png: "],
  ["at the start of a text", "/data/velmora", "", "/", ""],
])("the workspace's folder is found %s", (_, root, home, separator, before) => {
  const folder = [root, "agent-workspaces", "shop"].join(separator);
  const json = JSON.stringify({ text: `${before}${folder}${separator}s1${separator}图.png` });
  expect(findWorkspaceFolder(json, "shop", home)).toBe(folder);
  expect(findWorkspaceFolder(json, "sho", home)).toBeUndefined();
});
