// Gives a run access to the personal memory: a part of its prompt, and four tools. The tools need no approval. They
// only change something if the person's own message has asked for it.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { MEMORY_TOPICS, type PersonalMemoryEntry } from "@velmora/shared/types/personal.ts";
import { MEMORY_LIMITS, type MemoryEvidence, memoryTopicSchema } from "@velmora/shared/types/personal-memory.ts";
import { findPersonalMemory, type PersonalMemoryClient } from "./memory.ts";

const UNAVAILABLE =
  "\n<personal_memory>个人记忆暂不可用，不得使用旧记忆背景。明确管理仅在工具成功后确认。</personal_memory>";

const ONLY_LOOKS = "\n本轮只查询记忆：不为此提问，也不保存、修改或删除。";

/**
 * `interactive` is true if a person has just sent `userText`. `earlierReply` is the agent's last answer before it.
 * Returns undefined if nobody is signed in. Never fails.
 */
export async function personalMemoryTurn(
  sessionId: string,
  messageId: string,
  userText: string,
  interactive: boolean,
  earlierReply?: string,
): Promise<{ prompt: string; tools: CustomToolDefinition[] } | undefined> {
  const memory = findPersonalMemory();
  if (!memory) return undefined;
  const state = await refreshOrNothing(memory);
  const origin = `<personal_memory_origin>${interactive ? "human" : "background"}</personal_memory_origin>`;
  return {
    prompt: origin + (state ? memory.prompt(state) : UNAVAILABLE) + (interactive ? "" : ONLY_LOOKS),
    tools: buildTools(memory, {
      explicit: interactive && (isMemoryManagementRequest(userText) || agreesToRemember(userText, earlierReply)),
      inspection: interactive && saysOneOf(INSPECTION, userText),
      evidence: { sessionId, messageId, quote: userText.slice(0, MEMORY_LIMITS.quote), kind: "explicit" },
    }),
  };
}

/** If the memory can't be read, the run goes on without it, and its prompt says so. */
function refreshOrNothing(memory: PersonalMemoryClient) {
  return memory.refresh().catch(() => undefined);
}

// --- What the person asks for ----------------------------------------------------------------------------------------

/** A word, and another one that must follow it in the same line. */
type Phrase = readonly [first: RegExp, later?: RegExp];

const MANAGEMENT: readonly Phrase[] = [
  [/记住|记一下|记下来|记着|忘记|忘掉|别记|不要记|不再记|remember|forget/i],
  [/删除|清除/, /记忆/],
  [/修改|更新/, /记忆|了解/],
  [/edit|update|delete|manage/i, /memor/i],
];

const INSPECTION: readonly Phrase[] = [
  [/查看/, /记忆|对我的了解/],
  [/列出/, /记忆|了解/],
  [/你都?记得我/, /哪些|什么/],
];

export function isMemoryManagementRequest(text: string): boolean {
  return saysOneOf(MANAGEMENT, text);
}

const ASKS_WHETHER_TO_REMEMBER = /(?:记住|记下|记一下|忘掉|remember)[^。！!?？\n]{0,100}[?？]/i;
const AGREES = /^(?!.*[不别没])(?:好|要|可以|行|是|对|嗯|记|当然|ok|yes|sure).{0,20}$/i;

/** The agent asks before it remembers something, and people may answer with a single word. */
function agreesToRemember(userText: string, earlierReply = ""): boolean {
  return AGREES.test(userText.trim()) && ASKS_WHETHER_TO_REMEMBER.test(earlierReply);
}

/** Searches in two steps, since a pattern with ".*" would take seconds for a long line. */
function saysOneOf(phrases: readonly Phrase[], text: string): boolean {
  return text.split(/[\r\n]/).some((line) =>
    phrases.some(([first, later]) => {
      const found = first.exec(line);
      return found && (later?.test(line.slice(found.index + found[0].length)) ?? true);
    }),
  );
}

// --- The tools -------------------------------------------------------------------------------------------------------

interface Turn {
  /** True if the message asks to remember, change or forget something, or agrees to that. */
  explicit: boolean;
  /** True if it asks what is remembered. */
  inspection: boolean;
  evidence: MemoryEvidence;
}

type Input = Record<string, unknown>;

const TEXT = { type: "string" };
const CONTENT = { ...TEXT, maxLength: MEMORY_LIMITS.content };
const TOPIC = { ...TEXT, enum: MEMORY_TOPICS };

const NOT_ASKED =
  "只有当前用户明确要求记住、更新或忘记时才能修改。有用户在场时，可以在答复里问一句要不要记住，他在下一条消息里同意后再保存。";

function buildTools(memory: PersonalMemoryClient, { explicit, inspection, evidence }: Turn): CustomToolDefinition[] {
  const onRequest = (change: (input: Input) => Promise<object>) => (input: Input) => {
    if (!explicit) throw new Error(NOT_ASKED);
    return change(input);
  };
  const save = async (input: Input, id?: string) => {
    const content = String(input.content);
    const { enabled, entries } = await memory.write(content, memoryTopicSchema.parse(input.topic), evidence, id);
    const entry = entries.find((each) => (id === undefined ? each.content === content.trim() : each.id === id));
    return { saved: true, enabled, entry: entry && briefly(entry) };
  };
  return [
    tool(
      "memory_search",
      "检索当前账号个人记忆。query 为简短关键词，空值浏览；可用 topic 缩小范围。仅返回当前有效条目。",
      { query: TEXT, topic: TOPIC },
      async ({ query, topic }) => {
        const state = await refreshOrNothing(memory);
        if (!state) return { available: false, entries: [] };
        const within = memoryTopicSchema.optional().parse(topic);
        const found = memory.search(String(query ?? ""), 8, within, explicit || inspection);
        return { enabled: state.enabled, entries: found.map(briefly) };
      },
      ["query"],
    ),
    tool(
      "memory_write",
      "用户明确说记住时保存个人长期事实或偏好；先搜索去重，已有条目使用 memory_update。凭据永不保存。",
      { content: CONTENT, topic: TOPIC },
      onRequest((input) => save(input)),
    ),
    tool(
      "memory_update",
      "用户明确纠正或修改记忆时更新已有条目。保留通用偏好，只为条件化例外补充适用范围。",
      { id: TEXT, content: CONTENT, topic: TOPIC },
      onRequest((input) => save(input, String(input.id))),
    ),
    tool(
      "memory_delete",
      "用户明确要求忘记时删除条目及其历史。删除后不得再次从旧对话恢复。",
      { id: TEXT },
      onRequest(({ id }) => memory.delete(String(id)).then(() => ({ deleted: true }))),
    ),
  ];
}

function tool(
  name: string,
  description: string,
  properties: Record<string, object>,
  run: (input: Input) => Promise<object>,
  required = Object.keys(properties),
): CustomToolDefinition {
  return {
    name,
    label: "个人记忆",
    description,
    parameters: { type: "object", required, properties },
    async execute(_toolCallId, input) {
      const details = await run(input);
      return { content: [{ type: "text", text: JSON.stringify(details) }], details };
    },
  };
}

function briefly({ id, topic, content }: PersonalMemoryEntry) {
  return { id, topic, content };
}
