import { expect, test } from "vitest";
import { hasDangerousStructure, isDangerousCommand, isSafeBashCommand } from "./command-safety.ts";

test.each([
  "git status",
  "git log --oneline",
  'git log --pretty=format:"%h %s" HEAD@{1}',
  "git diff HEAD -- src",
  "git branch",
  "git branch -vv --sort=-committerdate",
  "git branch --list 'feature/*'",
  "git branch -a --contains HEAD",
  "git tag",
  'git tag -l "v1.*"',
  "git remote -v",
  "git remote get-url origin",
  "ls -la",
  "pwd",
  "env",
  "node --version",
  "npm ls",
  "wc < notes.txt",
  "tree -L 2 -I node_modules",
  'rg "function\\s+(\\w+)$" src',
  "rg '{a,b}$' src",
  "file -b picture",
  "ls $HOME",
])("%s only reads", (command) => {
  expect(isSafeBashCommand(command)).toBe(true);
});

test.each([
  "",
  "git status | head",
  "git log > file",
  "ls && rm x",
  "ls; rm x",
  "ls $(rm x)",
  "ls\nrm x",
  "wc <(touch x)",
  "pwd -P",
  "env A=1 make",
  "node -v",
  "npm install",
  "GIT STATUS",
  "lsof",
  "file/run.sh",
  "git remote-ext x y",
  // Commands that create something
  "git branch new",
  "git branch -v new",
  "git branch --list x -f",
  "git branch -D old",
  "git tag v2",
  "git tag --sort=refname v2",
  "git remote add o url",
  "git remote -v add o url",
  // Options with which a reading command writes a file or starts a program
  "git diff --output=f",
  "git log -p --output f",
  "git log --ext-diff",
  "tree -o f",
  "tree -aR",
  "rg --pre=sh x",
  "rg --hostname-bin sh x",
  "file -C",
  "file -bC -m magic",
  // The same commands, written so that a simple search doesn't find them
  "git diff '--output=f'",
  'git diff --out"put=f"',
  "git diff --out\\put=f",
  "git diff $'\\x2d-output=f'",
  "git diff $NONE--output=f",
  'git diff "--out$1put=f"',
  "git diff {--output=f,HEAD}",
])("%j needs an approval", (command) => {
  expect(isSafeBashCommand(command)).toBe(false);
});

test("dangerous beginnings and structures", () => {
  const dangerous = ["git branch -D x", "npm publish", "RM -rf x", "  rm x", "mvn package", "summary.sh"];
  const harmless = ["npm install", "git status", ""];
  expect([...dangerous, ...harmless].filter(isDangerousCommand)).toEqual(dangerous);
  const structured = ["find . -delete", "find . -exec ls {} +", "sleep 1 &", "a `b`"];
  expect([...structured, "find . -executable", "wc < a"].filter(hasDangerousStructure)).toEqual(structured);
});
