import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { expect, test } from "vitest";
import { saveAttachment } from "../files/attachments.ts";
import { openTestSessions, workspace } from "../sessions/test-sessions.ts";
import { getAgentWorkspacesIndexPath } from "../storage/config-paths.ts";
import { createConversation } from "./conversation-index.ts";
import { appendMessage, deleteConversation } from "./conversation-messages.ts";
import { migrateChatToAgentSession } from "./move-to-agent.ts";
import { runReply } from "./running-replies.ts";

test("a reply that is still being written comes along as far as it has got", async () => {
  using sessions = openTestSessions();
  const conversationId = createConversation().id;
  appendMessage(conversationId, { id: "u1", role: "user", content: "问", createdAt: 1 });
  const { id } = sessions.createAgentSession();
  await runReply(conversationId, async (signals) => {
    const shown = { reasoning: "", toolActivities: [], stopping: false };
    signals.soFar = { ...shown, model: "m", content: "一半", startedAt: 2 };
    migrateChatToAgentSession(sessions, conversationId, id);
  });
  expect(sessions.getAgentSessionSDKMessages(id)).toMatchObject([{ type: "user" }, { message: { model: "m" } }]);
});

test("a chat brings its files along, each once, and they outlast it", () => {
  using sessions = openTestSessions();
  writeFileSync(getAgentWorkspacesIndexPath(), JSON.stringify({ version: 2, workspaces: [workspace] }));
  const conversationId = createConversation().id;
  const attach = (text: string) => {
    const data = Buffer.from(text).toString("base64");
    return saveAttachment({ conversationId, filename: "图.png", mediaType: "image/png", data }).attachment;
  };
  const [first, second, made] = [attach("一"), attach("二"), attach("三")];
  const gone = { ...first, localPath: `${conversationId}/gone.png` };
  const say = (role: "user" | "assistant", content: string, attachments = [first]) =>
    appendMessage(conversationId, { id: content, role, content, createdAt: 1, attachments });
  say("user", "");
  say("assistant", "画好了", [made]);
  say("user", "再看", [first, second, gone]);

  const { id } = sessions.createAgentSession({ workspaceId: workspace.id });
  migrateChatToAgentSession(sessions, conversationId, id);
  deleteConversation(conversationId);
  const said = sessions
    .getAgentSessionSDKMessages(id)
    .map((line) =>
      line.type === "user" || line.type === "assistant" ? contentTexts(line.message.content).join() : "",
    );
  const paths = [...said.join("\n").matchAll(/\/\S+\.png/g)].map(([path]) => path);
  expect(paths.map((path) => existsSync(path) && readFileSync(path, "utf8"))).toEqual(["一", "三", "一", "二"]);
  expect(paths[2]).toBe(paths[0]);
  expect(said).toEqual([
    `<attached_files>\n- 图.png: ${paths[0]}\n</attached_files>\n\n`,
    `画好了\n\n![图-1.png](<${paths[1]}>)`,
    `<attached_files>\n- 图.png: ${paths[0]}\n- 图-2.png: ${paths[3]}\n</attached_files>\n\n再看`,
  ]);
});
