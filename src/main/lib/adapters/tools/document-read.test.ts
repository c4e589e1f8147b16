import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { AgentLoop } from "../../agent-loop/agent-loop.ts";
import { createDocumentAwareReadTool } from "./document-read.ts";

test("of many pictures that are opened at once, a few at a time take memory", async () => {
  let [open, most] = [0, 0];
  const execute = async () => {
    most = Math.max(most, ++open);
    await pause(1);
    open--;
    return { content: [] };
  };
  const loop = { createReadToolDefinition: () => ({ execute }) } as unknown as AgentLoop;
  const read = createDocumentAwareReadTool(loop, "/");
  const pages = Array.from({ length: 30 }, (_, index) => ({ path: `${index}.png` }));
  await Promise.all(pages.map((page) => read.execute("", page, undefined, undefined, {} as never)));
  expect([open, most]).toEqual([0, 3]);
});
