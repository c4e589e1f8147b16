// Joins delegation to the agent services. Called once, at start, before any child can run.
import type { DelegationServices } from "../run/run-needs.ts";
import { trackBlockedEvents } from "./blocked-events.ts";
import { type DelegationNeeds, setDelegationNeeds } from "./delegation-context.ts";
import * as mentions from "./mentioned-specialists.ts";
import { resumePendingDelegation, resumePendingDelegations } from "./steer-delegation.ts";

export function connectDelegation(needs: DelegationNeeds): DelegationServices {
  setDelegationNeeds(needs);
  needs.events.on(trackBlockedEvents);
  console.log("[协作工具] EventBus 阻塞事件监听已注册");
  return {
    ...mentions,
    startMentionedSpecialist: async (parent, mention) => mentions.startMentionedSpecialist(parent, mention),
    resumePendingDelegation,
    resumePendingDelegations: async (sessionId, except) => resumePendingDelegations(sessionId, except),
  };
}
