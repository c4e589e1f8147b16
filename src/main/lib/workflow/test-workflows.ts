// Workflows on the real agent services and the real sandbox, with agents that a test plays.
import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { expect } from "vitest";
import { connectDelegation } from "../delegation/connect-delegation.ts";
import { Delegations } from "../delegation/delegations.ts";
import { openTestWorld, type TestWorld, WORKSPACE } from "../orchestrator/test-agent-services.ts";
import { reply, type Script, workUntilStopped } from "../orchestrator/test-scripted-adapter.ts";
import { startWorkflow } from "./run-service.ts";
import { Workflows } from "./workflows.ts";

export const hang = workUntilStopped();

/** Delivers through the step's tool, and then goes on with `after`. */
export function submit(result: unknown, after: Script = reply()): Script {
  return async (run) => {
    const tool = run.query.customTools!.find(({ name }) => name === "submit_workflow_result")!;
    const id = randomUUID();
    const { content } = await tool.execute(id, { result });
    const message = (type: string, block: object) =>
      ({ type, uuid: randomUUID(), message: { content: [block] } }) as SDKMessage;
    run.push(message("assistant", { type: "tool_use", id, name: tool.name, input: { result } }));
    run.push(message("user", { type: "tool_result", tool_use_id: id, content }));
    await after(run);
  };
}

/** `plays` has the turns of each role by its name, and those of the conversation under "parent". */
export function openWorkflowWorld(plays: Record<string, Script[]> = {}) {
  /** Who has been at work, in order. */
  const turns: string[] = [];
  const world: TestWorld = openTestWorld({
    scripts: [
      (run) => {
        const { parentSessionId, title } = world.sessions.getAgentSessionMeta(run.query.sessionId)!;
        const role = parentSessionId ? title : "parent";
        turns.push(role);
        return (plays[role]?.shift() ?? reply("好"))(run);
      },
    ],
  });
  const workflows = new Workflows(world);
  Object.assign(world.services.hooks, { workflows, delegation: connectDelegation(new Delegations(world)) });
  const parent = world.newSession({ workspaceId: WORKSPACE.id });
  const view = async () => (await workflows.list(parent))[0]!;
  const eventually = <Value>(read: () => Value) => expect.poll(read, { timeout: 20_000, interval: 10 });
  const { [Symbol.dispose]: remove, ...services } = world;
  return {
    ...services,
    workflows,
    parent,
    turns,
    view,
    eventually,
    start: (script: string, more: object = {}) =>
      startWorkflow(workflows, {
        sessionId: parent,
        name: "对账",
        script: `interface R { n: number }\n${script}`,
        args: {},
        ...more,
      }),
    /**
     * Waits until the latest run has this status. Unless that means that it is in progress, also waits until it has
     * ended.
     */
    async reads(status: WorkflowRunView["status"]) {
      const isLive = status === "running" || status === "waiting";
      await eventually(async () => [(await view()).status, workflows.liveRuns.size > 0]).toEqual([status, isLive]);
      return view();
    },
    async [Symbol.asyncDispose]() {
      const ends = [...workflows.liveRuns.values()].map(({ done }) => done);
      workflows.interruptAll();
      await Promise.all([...ends, world.agent.suspendAllAgents()]);
      remove();
    },
  };
}
