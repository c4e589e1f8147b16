import { expect, test } from "vitest";
import type { Message } from "../agent-loop/agent-loop.ts";
import { pruneComputerUseScreenshots } from "./screenshot-pruning.ts";
import { outline, toolResult, user } from "./test-messages.ts";

const prune = (messages: Message[]) => outline(pruneComputerUseScreenshots(messages) as Message[]);
const snapshot = (window: number, text: string) =>
  toolResult(`window_id=${window} pid=7 elements=3\n${text}`, "", "ComputerObserve");

test("only the two newest screenshots travel", () => {
  const click = (id: string, pictures: string) => toolResult(id, pictures, "ComputerClick");
  const pruned = prune([click("r1", "a"), toolResult("r2", "b"), click("r3", "c"), user("next"), click("r4", "de")]);
  expect(pruned).toEqual([
    expect.stringMatching(/^r1 \[较早的电脑截图已从本次请求省略/),
    "r2 <b>",
    "r3 <c>",
    "next",
    "r4 <d> <e>",
  ]);
});

test("of each window, earlier turns keep only what is among its two newest contents", () => {
  const earlier = ["1", "2", "3", "4"].map((text) => snapshot(1, text));
  const pruned = prune([...earlier, snapshot(2, "other"), user("next"), snapshot(1, "5")]);
  const old = expect.stringMatching(/^window_id=1 pid=7 elements=3\n\[旧窗口快照已过期/);
  expect(pruned.slice(0, 4)).toEqual([old, old, old, expect.stringMatching(/\n4$/)]);
  expect(pruned.slice(4)).toEqual([expect.stringMatching(/\nother$/), "next", expect.stringMatching(/\n5$/)]);
  expect(prune([snapshot(1, "1"), snapshot(1, "2"), snapshot(1, "3")]).join()).not.toContain("过期");
});
