import { expect, onTestFinished, test, vi } from "vitest";
import type { AgentMessage } from "../../agent-loop/agent-loop.ts";
import { awayDisks } from "../../storage/away-disks.ts";
import { awayFilesExtension } from "./away-files.ts";

test("the disk of the working folder is asked while the model still writes, since its first answer takes long", () => {
  const ask = vi.spyOn(awayDisks, "ask").mockResolvedValue();
  onTestFinished(() => ask.mockRestore());
  const on = vi.fn();
  awayFilesExtension("/work", undefined)({ on } as never);
  const [, begin] = on.mock.calls.find(([name]) => name === "message_start")!;
  begin({ message: { role: "assistant" } as AgentMessage });
  expect(ask).toHaveBeenCalledWith(["/work"]);
});
