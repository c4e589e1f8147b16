import type { BridgeConnection, FeishuChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import { expect, test } from "vitest";
import { type BindingFilter, filterImBindings } from "./binding-filter.ts";
import { aggregateBotStatus } from "./bot-statuses.ts";
import { resolveDemoVideoEmbed } from "./demo-video-embed.ts";

const BINDINGS = [
  { chatId: "old", createdAt: 1 },
  { chatId: "group", chatType: "group", groupName: "Design 群", source: "session-mirror", createdAt: 0, lastUsedAt: 2 },
  { chatId: "shelved", chatType: "p2p", archived: true, createdAt: 3 },
] as FeishuChatBinding[];

test.each<[Partial<BindingFilter>, string[]]>([
  [{}, ["group", "old"]],
  [{ view: "archived" }, ["shelved"]],
  [{ chatType: "p2p" }, ["old"]],
  [{ source: "session-mirror" }, ["group"]],
  [{ query: " DESIGN " }, ["group"]],
  [{ query: "写月报" }, ["group", "old"]],
])("the filter %j returns %j", (filter, expected) => {
  const all = { view: "active", chatType: "all", source: "all", query: "" } as const;
  const found = filterImBindings(BINDINGS, { ...all, ...filter }, () => "写月报");
  expect(found.map(({ chatId }) => chatId)).toEqual(expected);
});

test.each<[BridgeConnection[], string]>([
  [[], "disconnected"],
  [["error", "connected"], "connected"],
  [["connecting", "error"], "error"],
])("if the bots are %j, the status of their platform is %s", (statuses, expected) => {
  const bots = statuses.map((status) => [status, { status, botId: status, botName: "" }]);
  expect(aggregateBotStatus(Object.fromEntries(bots))).toBe(expected);
});

test.each([
  [" ", undefined],
  [
    "https://www.bilibili.com/video/BV1ab?p=3",
    {
      kind: "frame",
      url: "https://player.bilibili.com/player.html?bvid=BV1ab&autoplay=0&high_quality=1&danmaku=0&page=3",
    },
  ],
  ["https://www.youtube.com/watch?t=1&v=abc_123", { kind: "frame", url: "https://www.youtube.com/embed/abc_123" }],
  ["https://example.com/a.M3U8?k=1", { kind: "video", url: "https://example.com/a.M3U8?k=1" }],
  ["https://example.com/watch?file=a.mp4", { kind: "frame", url: "https://example.com/watch?file=a.mp4" }],
])("the link %j is embedded as %j", (link, expected) => {
  expect(resolveDemoVideoEmbed(link)).toEqual(expected);
});
