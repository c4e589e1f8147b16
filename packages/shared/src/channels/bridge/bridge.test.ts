import { expect, expectTypeOf, test } from "vitest";
import type { AgentSessionMeta } from "../../types/agent-session.ts";
import { type PageBridge, REQUEST_MEMBERS } from "./bridge.ts";

test("no two requests share a channel", () => {
  const channels = Object.values(REQUEST_MEMBERS).map(({ channel }) => channel);
  expect(new Set(channels).size).toBe(channels.length);
});

test("pages get the declared arguments, replies and event values, and can use no others", () => {
  expectTypeOf<PageBridge["listAgentSessions"]>().toEqualTypeOf<() => Promise<AgentSessionMeta[]>>();
  expectTypeOf<PageBridge["saveScratchPadSync"]>().toEqualTypeOf<(content: string) => boolean>();
  expectTypeOf<PageBridge["onSystemThemeChanged"]>().parameter(0).parameter(0).toBeBoolean();

  // Never called: only the type check reads it.
  return (bridge: PageBridge) => {
    bridge.toggleWorkspaceSkill("project", "skill", true);
    // @ts-expect-error an argument is missing
    bridge.toggleWorkspaceSkill("project", "skill");
    // @ts-expect-error the arguments are in the wrong order
    bridge.toggleWorkspaceSkill("project", true, "skill");
    // @ts-expect-error the request takes no argument
    bridge.listAgentSessions("project");
    // @ts-expect-error the event carries a value, but this member hands none on
    bridge.onVoiceDictationShown((target) => target);
  };
});
