import { expect, test } from "vitest";
import { checkNode } from "./check-node.ts";

const RELEASES = [
  ["24.10.0", "This is a security release."],
  ["24.9.1", "### Commits"],
  ["24.9.0", "This is a security release."],
];

test("a Node.js that lacks a security release is named, unless somebody has judged what it lacks", () => {
  const changelog = RELEASES.map(
    ([version, text]) => `## 2026-12-09, Version ${version} 'Krypton' (LTS), @a\n\n${text}\n`,
  );
  const packages = { new: "24.10.0", old: "24.8.1", judged: "24.8.1", "judged-before": "24.8.1" };
  const judged = { judged: "24.10.0", "judged-before": "24.9.0" };
  expect(checkNode(packages, changelog.join("\n"), judged)).toEqual([
    "old 24.8.1 lacks the security releases 24.10.0, 24.9.0",
    "judged-before 24.8.1 lacks the security releases 24.10.0",
  ]);
});
