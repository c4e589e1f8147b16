import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { describe, expect, it } from "vitest";
import { groupMessagesIntoTurns } from "./agent-turn.ts";
import { getMessageKey, type KeyedMessage, stableMessageKey } from "./row-keys.ts";
import { answered, ended, noted, said } from "./test-messages.ts";
import { collectLiveTurns, EMPTY_GROUPING_CACHE, groupTurnsIncrementally } from "./turn-cache.ts";

describe("row keys", () => {
  it("are different for equal messages, and stay the same for each message", () => {
    const [a, b] = [ended(), ended()];
    expect(stableMessageKey(a)).not.toBe(stableMessageKey(b));
    expect(stableMessageKey(a)).toBe(stableMessageKey(a));
    const fields = (message: SDKMessage) => stableMessageKey(message).replace(/\d+$/, "");
    expect(fields(noted("init", { model: "m", task_id: "t" }))).toBe(
      fields(noted("init", { task_id: "t", model: "m" })),
    );
  });

  it("take a row's key from its first message", () => {
    const first: KeyedMessage = answered("甲");
    first._velmoraStableKey = "kept";
    expect(groupMessagesIntoTurns([first, answered("乙", { uuid: "b" })]).map(getMessageKey)).toEqual(["kept"]);
    expect(groupMessagesIntoTurns([said("一", { uuid: "a" })]).map(getMessageKey)).toEqual(["a"]);
  });
});

describe("groupTurnsIncrementally", () => {
  it("keeps every item whose content is the same, during a run and when it ends", () => {
    const history = [said("一"), answered("甲"), said("二")];
    const answer = answered("乙丙");
    const first = groupTurnsIncrementally([...history, answered("乙")], "m", true, EMPTY_GROUPING_CACHE);
    const grown = groupTurnsIncrementally([...history, answer], "m", true, first.cache);
    expect(grown.groups.map((item, index) => item === first.groups[index])).toEqual([true, true, true, false]);
    const ended = groupTurnsIncrementally([...history, answer], "m", false, grown.cache);
    expect(ended.groups).toBe(grown.groups);
  });

  it("starts again if an earlier message has changed", () => {
    const rest = [answered("甲"), said("二"), answered("乙")];
    const { cache } = groupTurnsIncrementally([said("一"), ...rest], "m", true, EMPTY_GROUPING_CACHE);
    const edited = said("改过的一");
    const { groups } = groupTurnsIncrementally([edited, ...rest], "m", true, cache);
    expect(groups[0]).toMatchObject({ message: edited });
    expect(groups[1]).toMatchObject({ inputMessage: edited });
  });
});

it("returns the turns of the current run since its last finished turn, even after a compaction within a turn", () => {
  const ofRun = (message: SDKMessage, startedAt = 2) => Object.assign(message, { _velmoraLiveRunStartedAt: startedAt });
  const old = ofRun(answered("旧"), 1);
  const before = ofRun(answered("甲"));
  const notice = ofRun(noted("compacting", { afterCompletedTurn: true }));
  const after = ofRun(answered("乙"));
  const live = [old, before, notice, after];
  const items = groupMessagesIntoTurns([said("一"), old, said("二"), before, notice, after]);
  const keys = (...arguments_: Parameters<typeof collectLiveTurns>) =>
    [...collectLiveTurns(...arguments_)].map((item) => items.indexOf(item));
  expect(keys(items, live, true, 2)).toEqual([5]);
  expect(keys(items, [old, before], true, 2)).toEqual([3]);
  expect(keys(items, live, false, 2)).toEqual([]);
  expect(keys(items, [old, before, ofRun(noted("compacting")), after], true, 2)).toEqual([3, 5]);
});
