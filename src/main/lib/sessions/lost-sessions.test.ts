import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { getSdkConfigDir } from "../storage/config-paths.ts";
import { writeWorkspaces } from "../workspaces/workspace-index.ts";
import { assistantLine, openTestSessions, userLine, workspace, writeIndex, writeLines } from "./test-sessions.ts";

test("a damaged index gets the newest session too, which its backup lacks", () => {
  using sessions = openTestSessions();
  sessions.createAgentSession({ title: "旧" });
  const newest = sessions.createAgentSession({ title: "新" }).id;
  writeLines(newest, [userLine("u1", "做一个网站")]);
  writeFileSync(join(sessions.root, "agent-sessions.json"), "{");
  expect(sessions.getAgentSessionMeta(newest)?.title).toBe("做一个网站");
  expect(sessions.listAgentSessions()).toHaveLength(2);
});

test("a damaged index keeps its whole records, and finds the other sessions by their transcripts", () => {
  using sessions = openTestSessions();
  writeWorkspaces([workspace]);
  mkdirSync(join(sessions.root, "agent-workspaces/site/s2"), { recursive: true });
  mkdirSync(join(getSdkConfigDir(), "sessions"));
  writeFileSync(join(getSdkConfigDir(), "sessions/2026-01-01T00-00-00-000Z_memory-2.jsonl"), "{}\n");
  for (const id of ["s1", "s2"]) {
    writeLines(id, [
      userLine("u1", "你好"),
      userLine("u2", "做一个网站"),
      { ...assistantLine("a"), session_id: "memory-2" },
    ]);
  }
  const whole = { id: "s1", title: "报告", createdAt: 1, updatedAt: 1, starred: true };
  writeIndex({ version: 2, sessions: [{ title: "x" }, whole, null] });
  expect(sessions.getAgentSessionMeta("s1")).toEqual(whole);
  expect(sessions.getAgentSessionMeta("s2")).toMatchObject({
    title: "做一个网站",
    workspaceId: workspace.id,
    sdkSessionId: "memory-2",
  });
  expect(sessions.listAgentSessions()).toHaveLength(2);
});
