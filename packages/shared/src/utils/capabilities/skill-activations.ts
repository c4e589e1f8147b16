// Which skills took part in a turn: those that it asked for, and those whose "SKILL.md" the agent read. Activations are
// stored on transcript messages, so what comes from there is checked again.
import type { ContentBlock, SDKMessage, SkillActivation, SkillActivationSource } from "../../types/agent-message.ts";

/** Lists of sources keep this order. */
export const ACTIVATION_SOURCES: readonly SkillActivationSource[] = ["explicit", "read"];

const SKILL_ENTRY_PATH = /(?:^|\/)skills\/([^/]+)\/skill\.md$/i;

/** The session's workspace. Without both members, reads are not attributed to it. */
export interface SkillCollectionOptions {
  workspaceSlug?: string;
  /** Absolute path of the workspace's skills folder. */
  workspaceSkillsRoot?: string;
}

/** All activations of a turn. Those on result messages count only when no user message has any. */
export function collectSkillActivations(
  messages: readonly SDKMessage[],
  options?: SkillCollectionOptions,
): SkillActivation[] {
  const storedOn = (type: "user" | "result") =>
    messages.filter((message) => message.type === type).flatMap(getStoredActivations);
  const asked = storedOn("user");
  const stored = asked.length > 0 ? asked : storedOn("result");
  return mergeSkillActivations(stored, collectSuccessfulSkillReadActivations(messages, options));
}

export function collectSuccessfulSkillReadActivations(
  messages: readonly SDKMessage[],
  options?: SkillCollectionOptions,
): SkillActivation[] {
  const pending = new Map<string, SkillActivation>();
  const successful: SkillActivation[] = [];
  for (const block of messages.flatMap(toolBlocks)) {
    if (block.type === "tool_use") {
      const activation = readActivation(block, options);
      if (activation) pending.set(block.id, activation);
    } else {
      const activation = pending.get(block.tool_use_id);
      if (activation && block.is_error !== true) successful.push(activation);
      pending.delete(block.tool_use_id);
    }
  }
  return mergeSkillActivations(successful);
}

/** One activation for each skill, in the order of their first appearance. */
export function mergeSkillActivations(...lists: (readonly unknown[])[]): SkillActivation[] {
  const merged = new Map<string, SkillActivation>();
  for (const item of lists.flat()) {
    const next = normalizeActivation(item);
    const known = next && merged.get(next.slug);
    if (next) merged.set(next.slug, known ? combine(known, next) : next);
  }
  return [...merged.values()];
}

function combine(known: SkillActivation, next: SkillActivation): SkillActivation {
  const workspace = known.workspaceSlug ? known : next;
  return {
    ...known,
    ...workspaceFields(workspace.workspaceSlug, workspace.workspaceSkillPath),
    ...filePathField(known.filePath ?? next.filePath),
    name: known.name === known.slug ? next.name : known.name,
    sources: ACTIVATION_SOURCES.filter((source) => known.sources.includes(source) || next.sources.includes(source)),
  };
}

export function getStoredActivations(message: SDKMessage): SkillActivation[] {
  const stored = (message as { skill_activations?: unknown }).skill_activations;
  return Array.isArray(stored) ? stored.flatMap((item) => normalizeActivation(item) ?? []) : [];
}

export function normalizeActivation(value: unknown): SkillActivation | undefined {
  const stored = (value ?? {}) as Record<keyof SkillActivation, unknown>;
  const slug = filledText(stored.slug);
  if (!slug) return undefined;
  const given: unknown[] = Array.isArray(stored.sources) ? stored.sources : [];
  const sources = ACTIVATION_SOURCES.filter((source) => given.includes(source));
  const skillPath = filledText(stored.workspaceSkillPath)?.replaceAll("\\", "/");
  return {
    slug,
    name: filledText(stored.name) ?? slug,
    ...filePathField(filledText(stored.filePath)),
    ...(skillPath === `${slug}/SKILL.md` ? workspaceFields(workspaceSlug(stored.workspaceSlug), skillPath) : {}),
    sources: sources.length > 0 ? sources : ["read"],
  };
}

function createSkillActivationFromPath(path: string, workspace: string | undefined): SkillActivation | undefined {
  const slug = getSkillSlugFromEntryPath(path);
  if (!slug) return undefined;
  return {
    slug,
    name: slug,
    filePath: path,
    ...workspaceFields(workspaceSlug(workspace), `${slug}/SKILL.md`),
    sources: ["read"],
  };
}

/** The folder of a "SKILL.md" that lies directly below a folder named "skills". */
export function getSkillSlugFromEntryPath(path: string): string | undefined {
  return SKILL_ENTRY_PATH.exec(path.replaceAll("\\", "/"))?.[1];
}

export function getReadPath(input: Record<string, unknown>): string | undefined {
  const path = input.file_path ?? input.filePath ?? input.path;
  return typeof path === "string" ? path : undefined;
}

export function isWorkspaceSkillEntryPath(path: string, options: SkillCollectionOptions = {}): boolean {
  const root = options.workspaceSkillsRoot?.replaceAll("\\", "/").replace(/\/+$/, "");
  if (!options.workspaceSlug || !root) return false;
  return path.replaceAll("\\", "/").startsWith(`${root}/`);
}

type ToolBlock = Extract<ContentBlock, { type: "tool_use" | "tool_result" }>;

/** Calls of assistant messages and results of user messages. */
function toolBlocks(message: SDKMessage): ToolBlock[] {
  if (message.type !== "assistant" && message.type !== "user") return [];
  const wanted = message.type === "assistant" ? "tool_use" : "tool_result";
  const content = message.message?.content;
  return Array.isArray(content) ? content.filter((block): block is ToolBlock => block.type === wanted) : [];
}

function readActivation(
  call: Extract<ToolBlock, { type: "tool_use" }>,
  options?: SkillCollectionOptions,
): SkillActivation | undefined {
  const path = call.name === "Read" && call.input ? getReadPath(call.input) : undefined;
  if (path === undefined) return undefined;
  const workspace = isWorkspaceSkillEntryPath(path, options) ? options?.workspaceSlug : undefined;
  return createSkillActivationFromPath(path, workspace);
}

function filledText(value: unknown): string | undefined {
  return typeof value === "string" ? value.trim() || undefined : undefined;
}

/** A folder name, never a path. */
function workspaceSlug(value: unknown): string | undefined {
  const slug = filledText(value);
  return slug === undefined || /[/\\]/.test(slug) || slug === "." || slug === ".." ? undefined : slug;
}

/** Both or none: neither says anything without the other. */
function workspaceFields(slug?: string, skillPath?: string): Partial<SkillActivation> {
  return slug && skillPath ? { workspaceSlug: slug, workspaceSkillPath: skillPath } : {};
}

function filePathField(filePath?: string): Partial<SkillActivation> {
  return filePath ? { filePath } : {};
}
