import { expect, test, vi } from "vitest";
import { runCommands } from "./commands.ts";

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
