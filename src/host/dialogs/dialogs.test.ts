import { expect, test } from "vitest";
import type { ProgramResult } from "../run-program.ts";
import { createDialogs } from "./dialogs.ts";
import { createSystemDialogs } from "./system-dialogs.ts";

const own = { page: () => ({ run: async () => ({ choose: ["own"] }) }) };

function dialogsWith(answer: ProgramResult | Error) {
  const calls: string[][] = [];
  const system = createSystemDialogs("linux", async (program, args) => {
    calls.push([program, ...args]);
    if (answer instanceof Error) throw answer;
    return answer;
  });
  return { dialogs: createDialogs(own, system), calls };
}

test("the system's dialog gives several paths or none, and where it is missing our own one asks", async () => {
  const chosen = dialogsWith({ code: 0, output: "/a b/1.md\u001f/a b/二.md\n" });
  expect(await chosen.dialogs.open({ multiple: true, title: "--x" })).toEqual(["/a b/1.md", "/a b/二.md"]);
  expect(chosen.calls[0]).toContain("--title=--x");

  expect(await dialogsWith({ code: 1, output: "" }).dialogs.open({})).toEqual([]);
  expect(await dialogsWith({ code: 1, output: "" }).dialogs.save({})).toBeNull();
  expect(await dialogsWith(new Error("ENOENT")).dialogs.open({ defaultPath: "/" })).toEqual(["/own"]);
});
