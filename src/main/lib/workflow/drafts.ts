// Each workflow is shown to the person as a draft in a conversation. It runs only when the person starts it, and only
// once. A draft can be saved in the library, and a saved workflow is run through a new draft.
import { randomUUID } from "node:crypto";
import type { CompiledWorkflow } from "@velmora/dynamic-workflow/compiler/compiled-workflow.ts";
import type {
  SavedWorkflow,
  WorkflowDefinition,
  WorkflowDraft,
  WorkflowParameter,
  WorkflowValues,
} from "@velmora/shared/types/workflow.ts";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
import { z } from "zod";
import { resolveDelegationModel } from "../models/delegation-models.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import { bindWorkflowParameters, checkDefinition, findUsableSpecialist, specSchema } from "./definitions.ts";
import { DRAFTS_FOLDER, RecordFolder } from "./record-folder.ts";
import { runStore, trySaveRun } from "./run-store.ts";
import { compileWorkflow } from "./workflow-compiler.ts";
import type { Workflows } from "./workflows.ts";

const objects = z.array(z.object({}));
const storedSchema = specSchema.extend({
  preview: z.object({ phases: z.array(z.string()), actors: objects, steps: objects, dependencies: objects }),
  updatedAt: z.number(),
});
const valuesSchema = z.record(z.string(), z.union([z.string(), z.number()]));
const draftSchema = storedSchema.extend({ sessionId: z.string(), values: valuesSchema.optional() });
const savedSchema = storedSchema.extend({ version: z.number() });

export const drafts = new RecordFolder<WorkflowDraft>({
  folder: DRAFTS_FOLDER,
  suffix: ".json",
  accepts: (value) => draftSchema.safeParse(value).success,
  ownerOf: (draft) => draft.sessionId,
  invalidId: "工作流标识无效",
  missing: "找不到这份工作流草案",
});

const library = new RecordFolder<SavedWorkflow>({
  folder: "workflows/saved",
  suffix: ".json",
  accepts: (value) => savedSchema.safeParse(value).success,
  invalidId: "工作流标识无效",
  missing: "找不到这份已保存的工作流",
});

/** The starts that are in progress, by the draft's path. */
const pendingStarts = new Map<string, Promise<string>>();

const latestFirst = (a: { updatedAt: number }, b: { updatedAt: number }) => b.updatedAt - a.updatedAt;

/** Also checks for a run with the draft's id, in case a crash has kept the draft from being updated. */
const hasRun = ({ id, runId }: WorkflowDraft) => runId !== undefined || runStore.has(id);

const hasStarted = (draft: WorkflowDraft) => hasRun(draft) || pendingStarts.has(drafts.pathOf(draft.id));

export const readWorkflowDraft = (id: string) => drafts.read(id);

/** The drafts that have not been run. */
export function listWorkflowDrafts(sessionId: string): WorkflowDraft[] {
  return drafts
    .list(sessionId)
    .filter((draft) => !hasRun(draft))
    .sort(latestFirst);
}

export function listSavedWorkflows(): SavedWorkflow[] {
  return library.list().sort(latestFirst);
}

/** With `draftId`, changes that draft. Otherwise makes a new one. */
export function prepareWorkflow(
  workflows: Workflows,
  sessionId: string,
  given: unknown,
  draftId?: string,
): Promise<WorkflowDraft> {
  return withAgentDataScope(async () => {
    const session = requireMainConversation(workflows, sessionId);
    const definition = checkDefinition(given);
    const readAdjustable = () => {
      const draft = draftId ? drafts.read(draftId) : undefined;
      if (draft && (draft.sessionId !== sessionId || hasStarted(draft)))
        throw new Error("只能调整本对话中尚未运行的草案");
      return draft;
    };
    readAdjustable();
    // Compiles the text as given and not the trimmed one, so that line numbers in errors are right for its author.
    const compiled = await compileWorkflow((given as WorkflowDefinition).script);
    checkCast(definition, compiled, session.channelId);

    // Checked again, since the draft may have been started, saved or dismissed during the compilation.
    const previous = readAdjustable();
    const { sourceWorkflowId, sourceVersion, values } = previous ?? {};
    const now = Date.now();
    return writeDraft(workflows, {
      ...definition,
      id: previous?.id ?? randomUUID(),
      sessionId,
      preview: compiled.preview,
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
      sourceWorkflowId,
      sourceVersion,
      values,
    });
  });
}

/**
 * `values` are the values for this run, by the parameters' keys. The draft is shown at once, so that the person can
 * fill it in. It is removed again if a model or a specialist of the workflow no longer exists.
 */
export function prepareSavedWorkflow(
  workflows: Workflows,
  sessionId: string,
  savedId: string,
  values?: WorkflowValues,
): Promise<WorkflowDraft> {
  return withAgentDataScope(async () => {
    const saved = library.read(savedId);
    const keys = saved.parameters.map(({ key }) => key);
    const unknown = Object.keys(values ?? {}).filter((key) => !keys.includes(key));
    if (unknown.length > 0) {
      throw new Error(`流程没有这些参数：${unknown.join("、")}。可用的参数：${keys.join("、") || "无"}`);
    }
    const definition = checkDefinition({ ...saved, parameters: saved.parameters.map(withoutOldPath) });
    const { channelId } = requireMainConversation(workflows, sessionId);
    const now = Date.now();
    const draft = writeDraft(workflows, {
      ...definition,
      id: randomUUID(),
      sessionId,
      preview: saved.preview,
      createdAt: now,
      updatedAt: now,
      sourceWorkflowId: saved.id,
      sourceVersion: saved.version,
      values,
    });
    try {
      checkCast(definition, await compileWorkflow(saved.script, { isKnown: true }), channelId);
    } catch (error) {
      if (drafts.find(draft.id) && !hasStarted(draft)) dismissWorkflowDraft(workflows, draft.id);
      throw error;
    }
    return draft;
  });
}

/** Removes the default value of a file or folder, which will be a different one each time. */
function withoutOldPath({ defaultValue, ...parameter }: WorkflowParameter): WorkflowParameter {
  const isPath = parameter.type === "file" || parameter.type === "folder";
  return isPath || defaultValue === undefined ? parameter : { ...parameter, defaultValue };
}

function requireMainConversation(workflows: Workflows, sessionId: string) {
  const session = workflows.mainConversation(sessionId);
  if (!session) throw new Error("请在Velmora主对话中创建工作流");
  return session;
}

/** Fails if a model or specialist of the workflow isn't available. */
function checkCast({ specialists = {} }: WorkflowDefinition, compiled: CompiledWorkflow, parentChannelId?: string) {
  for (const { name, line } of compiled.models) {
    resolveDelegationModel({ modelId: name, parentChannelId, purpose: `第${line}行的工作流` });
  }
  for (const [role, specialistId] of Object.entries(specialists)) {
    if (!compiled.preview.actors.some(({ name }) => name === role)) throw new Error(`流程中没有名为「${role}」的角色`);
    if (!findUsableSpecialist(specialistId)) throw new Error(`「${role}」绑定的专员不可用，请重新选择`);
  }
}

/** The run gets the draft's id, so a draft can't run twice. */
export function runWorkflowDraft(
  workflows: Workflows,
  draftId: string,
  values: Record<string, unknown>,
): Promise<string> {
  return withAgentDataScope(async () =>
    shareWork(pendingStarts, drafts.pathOf(draftId), () => startDraft(workflows, draftId, values)),
  );
}

async function startDraft(workflows: Workflows, draftId: string, values: Record<string, unknown>): Promise<string> {
  const draft = drafts.read(draftId);
  if (draft.runId) return draft.runId;
  const { sessionId, name, script, specialists, sourceWorkflowId, sourceVersion } = draft;
  const args = bindWorkflowParameters(draft, values);
  const input = { draftId, sessionId, name, script, args, specialists, sourceWorkflowId, sourceVersion };
  const runId = await (await import("./run-service.ts")).startWorkflow(workflows, input, draftId);
  // Read again, since the draft may have been saved meanwhile.
  writeDraft(workflows, { ...drafts.read(draftId), runId });
  return runId;
}

/**
 * Saves the draft in the library. If it was made from a saved workflow that still exists, it becomes its next version.
 */
export function saveWorkflowDraft(workflows: Workflows, draftId: string, name?: string): SavedWorkflow {
  const draft = drafts.read(draftId);
  const { description, script, parameters, specialists, preview, sourceWorkflowId } = draft;
  const previous = sourceWorkflowId ? library.find(sourceWorkflowId) : undefined;
  const now = Date.now();
  const saved: SavedWorkflow = {
    name: name?.trim() || draft.name,
    description,
    script,
    specialists,
    preview,
    parameters: parameters.map(withoutOldPath),
    id: previous?.id ?? randomUUID(),
    version: (previous?.version ?? 0) + 1,
    createdAt: previous?.createdAt ?? now,
    updatedAt: now,
  };
  library.write(saved);
  workflows.agents.tellWindows("workflow:library-changed");
  const source = { sourceWorkflowId: saved.id, sourceVersion: saved.version };
  // The card of the run offers to save it as well.
  const run =
    workflows.liveRuns.get(draft.runId ?? "")?.run ??
    runStore.list(draft.sessionId).find(({ id }) => id === draft.runId);
  if (run) trySaveRun(Object.assign(run, { input: { ...run.input, ...source } }));
  writeDraft(workflows, { ...draft, ...source });
  return saved;
}

export function deleteSavedWorkflow(workflows: Workflows, id: string): void {
  library.remove(id);
  workflows.agents.tellWindows("workflow:library-changed");
}

export function dismissWorkflowDraft(workflows: Workflows, id: string): void {
  const draft = drafts.read(id);
  if (hasStarted(draft)) throw new Error("流程已经运行，请在运行卡中查看或停止");
  drafts.remove(id);
  workflows.notifyChanged(draft.sessionId);
}

function writeDraft(workflows: Workflows, draft: WorkflowDraft): WorkflowDraft {
  drafts.write(draft);
  workflows.notifyChanged(draft.sessionId);
  return draft;
}
