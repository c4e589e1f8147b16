import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import { expect, test } from "vitest";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { readSaidMessages } from "./said-messages.ts";
import { transcriptPath } from "./transcripts.ts";

const user = (uuid: string, text: string) => ({ type: "user", uuid, message: { content: [{ type: "text", text }] } });
const toolResult = (uuid: string, content: string, details: object) => ({
  type: "user",
  uuid,
  message: { content: [{ type: "tool_result", content }] },
  tool_use_result: details,
});
const refusal = { type: "assistant", message: { content: [] }, _errorCode: "upstream_content_rejected" };

test("what the person has said is told once, and without what the agent mustn't or needn't hear again", async () => {
  const { remove } = useTestDataRoot();
  try {
    const lines = [
      user("1", "写日报"),
      user("2", "敏感的话"),
      refusal,
      // The agent loop remembers this one, and leaves it out itself if need be.
      { ...user("3", "换个模型再说一遍"), _createdAt: 9, _writtenAt: 5 },
      refusal,
      user("4", "@译者 翻成英文"),
      user("5", "/compact"),
      toolResult("p1", `${HALTED.planSentBack}：绣球换成芍药\n仍在计划模式`, {}),
      toolResult("p2", "计划已获批准", { approved: true, input: { plan: "三款花束" } }),
      toolResult("7", "一份文件", { writtenFile: {} }),
      user("6", "写日报"),
      // Mustn't hide what was said before it.
      user("8", `帮我回复\n${"邮".repeat(3000)}`),
    ];
    mkdirSync(dirname(transcriptPath("s")), { recursive: true });
    writeFileSync(transcriptPath("s"), lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
    const said = await readSaidMessages(
      {
        getAgentSessionMeta: () => ({ piEntryBindings: { 3: "e3" } }) as unknown as AgentSessionMeta,
        listAgentSessions: () => [{ sourceMentionMessageUuid: "4" } as AgentSessionMeta],
      },
      "s",
      1000,
    );
    // When it was written, and not when it was sent.
    expect(said.at(-1)?.at).toBe(5);
    expect(said.map(({ uuid, entryId }) => [uuid, entryId])).toEqual([
      ["8", undefined],
      ["6", undefined],
      ["p2", undefined],
      ["p1", undefined],
      ["3", "e3"],
    ]);
  } finally {
    remove();
  }
});
