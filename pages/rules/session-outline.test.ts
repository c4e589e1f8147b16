import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { expect, it } from "vitest";
import { buildAgentMiniMapItems, getOutlinePreviewHeight, placeOutlinePreview } from "./session-outline.ts";

it("shows each message of a session in one line", () => {
  const text = (type: string, ...texts: string[]) => ({
    type,
    message: { content: texts.map((value) => ({ type: "text", text: value })) },
  });
  const messages = [
    text("user", "<attached_files>\n- a: /a\n</attached_files>\n\n看看这个\n<!--VELMORA_SCHEDULED_RUN-->"),
    text("user", "<attached_files>\n- a: /a\n</attached_files>"),
    {
      type: "assistant",
      message: {
        content: [
          { type: "tool_use", name: "Read" },
          { type: "text", text: "好" },
        ],
        model: "m",
      },
    },
    { type: "system", subtype: "compact_boundary" },
    { type: "system", subtype: "init" },
    { type: "user", message: { content: "plain text" } },
  ] as SDKMessage[];
  expect(buildAgentMiniMapItems(messages, "🙂").map(({ role, preview }) => [role, preview])).toEqual([
    ["user", "看看这个"],
    ["assistant", "调用工具 Read 好"],
    ["status", "上下文已压缩"],
  ]);
});

it("places the panel beside its row and inside the window", () => {
  const size = { width: 1000, height: 700 };
  const row = { left: 8, right: 260, top: 300, height: 32 };
  expect(placeOutlinePreview(row, 200, size)).toEqual({ left: 276, top: 216, height: 200 });
  expect(placeOutlinePreview({ ...row, top: 690 }, 200, size).top).toBe(492);
  expect(placeOutlinePreview({ ...row, left: 700, right: 952 }, 200, size).left).toBe(366);
  expect(placeOutlinePreview(row, 420, { width: 1000, height: 100 })).toMatchObject({ height: 120, top: 8 });
  expect(getOutlinePreviewHeight({ loading: false, error: false, itemCount: 100 })).toBe(390);
});
