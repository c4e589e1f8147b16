// Joins delegation to the agent services. Called once, at start, before any child can run.
import type { AgentServices } from "../run/contracts.ts";
import type { DelegationServices } from "../run/run-needs.ts";
import { trackBlockedEvents } from "./blocked-events.ts";
import type { LiveDelegations } from "./delegation-records.ts";
import {
  buildMentionedSpecialistsPrompt,
  forgetToldReplies,
  startMentionedSpecialist,
  tellSpecialistReplies,
} from "./mentioned-specialists.ts";
import { resumePendingDelegation, resumePendingDelegations } from "./steer-delegation.ts";

export function connectDelegation(events: AgentServices["events"], live: LiveDelegations): DelegationServices {
  events.on((...event) => trackBlockedEvents(live, ...event));
  events.on(forgetToldReplies);
  console.log("[协作工具] EventBus 阻塞事件监听已注册");
  return {
    tellSpecialistReplies,
    buildMentionedSpecialistsPrompt,
    startMentionedSpecialist: async (parent, mention) => startMentionedSpecialist(live, parent, mention),
    resumePendingDelegation: (childSessionId) => resumePendingDelegation(live, childSessionId),
    resumePendingDelegations: async (sessionId, except) => resumePendingDelegations(live, sessionId, except),
  };
}
