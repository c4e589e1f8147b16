// Each actor of a script is a child session of the conversation. Its id is computed from run and actor, so that a
// resumed run finds it again.
import { createHash } from "node:crypto";
import { type ActorPersona, type InstanceRef, refToString } from "@velmora/dynamic-workflow/engine/types.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import { getCurrentParentPermissionMode } from "../delegation/delegation-context.ts";
import { resolveSpecialistDefaultTarget } from "../delegation/delegation-targets.ts";
import { resolveDelegationModel } from "../models/delegation-models.ts";
import type { AgentServices } from "../run/contracts.ts";
import { derivedId } from "../sessions/derived-id.ts";
import { snapshotAgentPersona } from "../specialists/specialist-runtime.ts";
import { findUsableSpecialist } from "./definitions.ts";
import type { StoredWorkflowRun } from "./run-store.ts";
import { UNNAMED_STEP } from "./run-view.ts";

export const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

/** Returns the session's id. */
export function ensureStepSession(
  agents: AgentServices,
  { id: runId, input }: StoredWorkflowRun,
  actor: InstanceRef,
  persona: ActorPersona,
) {
  const { sessions } = agents;
  const sourceDelegationId = `${runId}/${refToString(actor)}`;
  const id = derivedId(sourceDelegationId);
  const permissionMode = getCurrentParentPermissionMode(agents, { sessionId: input.sessionId });
  if (sessions.getAgentSessionMeta(id)) {
    // A session that exists already keeps its mode, unless the conversation is in plan mode now.
    if (permissionMode === "plan") sessions.updateAgentSessionMeta(id, { permissionMode });
    return id;
  }

  const parent = sessions.getAgentSessionMeta(input.sessionId);
  if (!parent) throw new Error("请在已有工作环境中运行工作流。");
  const title = persona.name || UNNAMED_STEP;
  const specialistId = new Map(Object.entries(input.specialists ?? {})).get(title);
  const specialist = specialistId ? findUsableSpecialist(specialistId) : undefined;
  if (specialistId && !specialist) throw new Error(`专员 ${title} 不可用`);
  const { channelId, modelId, fallbackReason } = chooseModel(parent, persona, specialist);

  // Created with all fields at once, so that after a crash no step is without its links or its specialist.
  sessions.createAgentSession({
    title,
    channelId,
    modelId,
    workspaceId: parent.workspaceId,
    agentCwdMode: parent.agentCwdMode,
    initial: {
      id,
      parentSessionId: parent.id,
      rootSessionId: parent.rootSessionId ?? parent.id,
      sourceDelegationId,
      delegationModelFallbackNote: fallbackReason,
      delegationDepth: 1,
      delegationRole: "custom",
      permissionMode,
      ...(specialist && { specialistId, specialistSnapshot: snapshotAgentPersona(specialist) }),
    },
  });
  return id;
}

function chooseModel(
  parent: AgentSessionMeta,
  { model }: ActorPersona,
  specialist: AgentPersona | undefined,
): { channelId?: string; modelId?: string; fallbackReason?: string } {
  const { channelId, modelId } = parent;
  if (model) return resolveDelegationModel({ modelId: model, parentChannelId: channelId, purpose: "工作流专员" });
  return { channelId, modelId, ...resolveSpecialistDefaultTarget(parent, specialist) };
}
