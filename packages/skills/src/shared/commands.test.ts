import { expect, test, vi } from "vitest";
import { answerRoom } from "./answer-room.ts";
import { runCommands } from "./commands.ts";

test("scripts can group things with Node.js 20, which lacks that", async () => {
  const { groupBy } = Map;
  Reflect.deleteProperty(Map, "groupBy");
  vi.resetModules();
  await import("./commands.ts");
  const groups = Map.groupBy(["a", "bb", "c"], ({ length }) => length);
  Map.groupBy = groupBy;
  expect(groups).toEqual(
    new Map([
      [1, ["a", "c"]],
      [2, ["bb"]],
    ]),
  );
});

test("an option may be a negative number", async () => {
  const print = vi.spyOn(console, "log").mockReturnValue();
  const rotate = {
    usage: "--angle 90",
    options: { angle: { type: "string" as const } },
    run: (names: string[], { angle }: { angle?: unknown }) => `${names} ${angle}`,
  };
  await runCommands({ rotate }, ["node", "pdf.mjs", "rotate", "a.pdf", "--angle", "-90"]);
  expect(print.mock.calls).toEqual([["a.pdf -90"]]);
  print.mockRestore();
});

test("other programs get the whole text, or are told beside it that something is missing", async () => {
  const print = vi.spyOn(console, "log").mockReturnValue();
  const tell = vi.spyOn(console, "error").mockReturnValue();
  const options = { all: { type: "boolean" as const } };
  const read = { usage: "", options, run: () => (answerRoom()("text\n".repeat(2000)) ? "all" : "part") };
  for (const more of [[], ["--all"]]) await runCommands({ read }, ["node", "docx.mjs", "read", ...more]);
  expect([print.mock.calls.flat(), tell.mock.calls]).toEqual([["part", "all"], [[expect.stringContaining("--all")]]]);
  vi.restoreAllMocks();
});
