import type { AgentSessionIndex, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { expect, test } from "vitest";
import { createIndexText } from "./index-text.ts";

test("reads like any other store, also after a record has changed", () => {
  const textOf = createIndexText();
  const session = (id: string, more = {}): AgentSessionMeta => ({
    id,
    title: "一\n二 $&",
    createdAt: 1,
    updatedAt: 1,
    ...more,
  });
  const [one, two] = [session("1", { attachedFiles: ["/a"], model: undefined }), session("2")];
  const index = (sessions: AgentSessionMeta[]): AgentSessionIndex =>
    ({ version: 2, sessions, later: { sessions: [] } }) as never;
  for (const sessions of [[one, two], [two, { ...one, title: "new" }], [two], []]) {
    expect(String(textOf(index(sessions)))).toBe(JSON.stringify(index(sessions), null, 2));
  }
});
