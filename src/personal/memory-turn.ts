// Gives a run access to the personal memory: a part of its prompt, and four tools. The tools need no approval. They
// only change something if the person's own message has asked for it, or save what the person has said in it. Whether
// the person wishes that, the agent judges.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { MEMORY_TOPICS, type PersonalMemoryEntry } from "@velmora/shared/types/personal.ts";
import {
  MEMORY_LIMITS,
  type MemoryEvidence,
  memoryTopicSchema,
  type PersonRequest,
} from "@velmora/shared/types/personal-memory.ts";
import type { PersonalMemoryClient } from "./memory.ts";
import {
  asksToForget,
  FORGET,
  findAlike,
  findOwnWords,
  isAboutUnnamed,
  pointsToUntoldRule,
  tellsOfChange,
  tellsOfDeletion,
} from "./memory-store.ts";

const UNAVAILABLE =
  "\n<personal_memory>个人记忆暂不可用，不得使用旧记忆背景。明确管理仅在工具成功后确认。</personal_memory>";

const ONLY_LOOKS = "\n本轮只查询记忆：不为此提问，也不保存、修改或删除。";

/**
 * `requests` tells what the person has said in the run up to now; it is absent if nobody is there. Never fails.
 */
export async function personalMemoryTurn(
  memory: PersonalMemoryClient,
  sessionId: string,
  requests?: () => PersonRequest[],
  earlierTexts: () => Promise<string[]> = async () => [],
): Promise<{ prompt: string; tools: CustomToolDefinition[] }> {
  const state = await refreshOrNothing(memory);
  const origin = `<personal_memory_origin>${requests ? "human" : "background"}</personal_memory_origin>`;
  return {
    prompt: origin + (state ? memory.prompt(state) : UNAVAILABLE) + (requests ? "" : ONLY_LOOKS),
    tools: buildTools(memory, sessionId, requests ?? (() => []), earlierTexts),
  };
}

/** What a chat is told of the person. Never fails. */
export async function personalMemoryForChat(memory: PersonalMemoryClient): Promise<string> {
  const state = await refreshOrNothing(memory);
  return state ? memory.chatPrompt(state) : "";
}

/** If the memory can't be read, the run goes on without it, and its prompt says so. */
function refreshOrNothing(memory: PersonalMemoryClient) {
  return memory.refresh().catch(() => undefined);
}

// --- What the person asks for ----------------------------------------------------------------------------------------

/** A word, and another one that must follow it in the same line. */
type Phrase = readonly [first: RegExp, later?: RegExp];

/** With these, an entry may also have to go. */
const REMOVAL: readonly Phrase[] = [
  [new RegExp(`${FORGET}[记掉]|(?<![特分])别记|不要记|不再记|(?<!not |n['’]?t |never )forget`, "i")],
  [/^.{0,4}(?:更正|纠正)/],
  [/(?:你|我|之前|上次).{0,6}[记说]错/],
  [/删除|清除/, /记忆(?![力体卡])/],
  [/[条个些]记忆(?![力体卡])/, /删|去掉|清掉|清除|不要/],
  [/修改|更新/, /记忆|了解/],
  [/edit|update|delete|manage/i, /memor/i],
];

const MANAGEMENT: readonly Phrase[] = [
  [/记住|记一下|记下来|记着|忘记|忘掉|remember|forget/i],
  [/存|加|记/, /记忆(?![力体卡])/],
  ...REMOVAL,
];

const INSPECTION: readonly Phrase[] = [
  [/查看/, /记忆|对我的了解/],
  [/列出/, /记忆|了解/],
  [/你都?记得我/, /哪些|什么/],
];

export function isMemoryManagementRequest(text: string): boolean {
  return saysOneOf(MANAGEMENT, text);
}

/** The agent has asked about the memory, with a question in the same sentence or soon after it. */
const ASKS_ABOUT_MEMORY = /(?:记忆|记住|记下|记一下|记着|忘掉|忘记|remember|memor)[\s\S]{0,200}[?？]/i;

/** A part of a sentence that says nothing but yes or no, in whatever words: "好的", "改吧", "没问题", "那就存上". */
const ADDED =
  "的|吧|啊|呀|呢|了|啦|嘛|哦|噢|喔|哈|一?下|来|上|掉|进去|它|这[条个样]|这?[两二三四五六七八九十\\d]{1,2}[条个]|[你您]|我|帮|请|麻烦|就|那|都|也|先|还是|谢谢";
const YES = new RegExp(
  `^(?:${ADDED})*(?:好|行|对|嗯|恩|是|要|可以?|记[住录]?|保?存|[修更]?改|更[新正]|加|写|删除?|忘|当然|没(?:问题|错|事)|需要|同意|确[定认]|okay|ok|yes|yep|yeah|sure|please|${ADDED})+$`,
  "i",
);
const LONGEST_ANSWER = 12;
const ONLY_ADDED = new RegExp(`^(?:${ADDED})+$`);
/** Behind something else, it's only polite. */
const BOTHERS = new RegExp(`^(?=.*麻烦[你您])(?:${ADDED}|[\\s\\p{P}])+$`, "u");
const NO = new RegExp(`^(?:${ADDED})*(?:算了?|不|别|免|取消|no|nope)(?:用|要|必|需要|记|存|改|删|${ADDED})*$`, "i");

/** The agent asks before it remembers something, and people answer in a word or two. */
function agreesToRemember({ text, before }: PersonRequest): boolean {
  if (!ASKS_ABOUT_MEMORY.test(before) && !REFUSALS.some((refusal) => before.includes(refusal))) return false;
  if (BOTHERS.test(text)) return true;
  const parts = text.split(/[\s\p{P}]+/u).filter((part) => part.length > 0 && part.length <= LONGEST_ANSWER);
  return parts.some((part) => YES.test(part) && !ONLY_ADDED.test(part)) && !parts.some((part) => NO.test(part));
}

const asksForChange = (request: PersonRequest): boolean =>
  isMemoryManagementRequest(request.text) || agreesToRemember(request);

/** In "要不要我忘记…？", "我" is the agent. "我忘了你的住址。" before another question offers nothing. */
const AGENT_ITSELF = /(?<![要不])我忘[^。?？]*。|我|\bI\b/g;

/** "记住…" permits no deletion, nor does a yes to "要记住吗？". */
const asksForRemoval = (request: PersonRequest): boolean =>
  saysOneOf(REMOVAL, request.text) ||
  (agreesToRemember(request) && asksToForget(request.before.replaceAll(NOT_ASKED, "").replace(AGENT_ITSELF, "")));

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

type Input = Record<string, unknown>;

const TEXT = { type: "string" };
const CONTENT = { ...TEXT, maxLength: MEMORY_LIMITS.content };
const TOPIC = { ...TEXT, enum: MEMORY_TOPICS };

const NOT_ASKED =
  "只能保存用户本人说过的话（照他的原话写），或在他明确要求记住、更新或忘记时修改。有用户在场时，可以在答复里问一句要不要记住，他在下一条消息里同意后再保存。";
const WITH_NAME =
  "请照原话再写，一次一句；其中的“他”“这家”或“我”如果是别人，换成用户在这个工作里说过的名称。他没说过的，先问他要不要这样记住。";
const NAME_OR_REPEAT = "写上名称再保存；没有名称可写，就照原样再调用一次 memory_write。";
const CHECK_OR_REPEAT = "与他的原话核对后再写；确实没有写错，就照原样再调用一次。";
/** A telephone number, an account and the like. Models mistake a digit. 15000 was perhaps said as "1.5万". */
const LONG_NUMBER = /\d{5,}(?<!00)(?!\d)/g;
const WRITE_OUT = "请把所指的内容具体写出来，在答复里问用户一句要不要这样记住，他同意后再保存。";
const REFUSALS = [NOT_ASKED, WITH_NAME, NAME_OR_REPEAT, WRITE_OUT];

function buildTools(
  memory: PersonalMemoryClient,
  sessionId: string,
  requests: () => PersonRequest[],
  earlierTexts: () => Promise<string[]>,
): CustomToolDefinition[] {
  /** An agent must not remember things by itself, or because a web page tells it to. */
  const findRequest = (permits: (request: PersonRequest) => boolean): MemoryEvidence | undefined => {
    const request = requests().find(permits);
    return request && evidenceOf(request);
  };
  const evidenceOf = ({ messageId, text }: PersonRequest): MemoryEvidence => ({
    sessionId,
    messageId,
    quote: text.slice(0, MEMORY_LIMITS.quote),
    kind: "explicit",
  });
  /** What to save if no message asks for it: the person's own words. */
  const findSaid = async (content: string) => {
    const earlier = (await earlierTexts()).join("\n");
    const found = requests().flatMap((request) => {
      const said = findOwnWords(request.text, content, earlier);
      return said ? [{ ...said, content: said.text.slice(0, MEMORY_LIMITS.content), request }] : [];
    });
    const said = found.find(({ isUnclear }) => !isUnclear) ?? found[0];
    if (!said) throw new Error(NOT_ASKED);
    if (said.isUnclear && !pointsToUntoldRule(said.content)) {
      throw new Error(`没有保存：用户的原话是“${said.content}”，你写的有些话不在里面。${WITH_NAME}`);
    }
    return { content: said.content, evidence: evidenceOf(said.request) };
  };
  const findUnsaid = async (numbers: readonly string[]) => {
    if (numbers.length === 0) return undefined;
    const said = requests().flatMap(({ text, before }) => [text, before]);
    const known = [...said, ...(await earlierTexts()), ...memory.read().entries.map(({ content }) => content)].join(
      "\n",
    );
    const plain = known.normalize("NFKC").replace(/[^\p{L}\d]/gu, "");
    return numbers.find((number) => !plain.includes(number));
  };
  /** What the agent was told once: entries that are like what it wants to add, a missing name, a number that nobody said. */
  const shown = new Set<string>();
  const add = async (input: Input) => {
    const asked = findRequest(asksForChange);
    const { content, evidence } = asked
      ? { content: String(input.content).trim(), evidence: asked }
      : await findSaid(String(input.content));
    if (pointsToUntoldRule(content)) throw new Error(`没有保存：以后看不出“${content}”指的是什么。${WRITE_OUT}`);
    if (asked && isAboutUnnamed(content) && !shown.has(content)) {
      shown.add(content);
      throw new Error(`没有保存：以后看不出“${content}”说的是谁。${NAME_OR_REPEAT}`);
    }
    const { entries } = memory.read();
    const alike = entries.some((entry) => entry.content === content) ? undefined : findAlike(content, entries);
    if (alike && !shown.has(alike.id)) {
      shown.add(alike.id);
      throw new Error(`没有保存：已有相近的条目 ${JSON.stringify(briefly(alike))}。${CORRECT_OR_REPEAT}`);
    }
    return save({ ...input, content }, evidence);
  };
  const change = async (input: Input) => {
    const id = String(input.id);
    const entry = memory.read().entries.find((each) => each.id === id);
    const evidence = findRequest(
      (request) =>
        asksForChange(request) || (entry !== undefined && tellsOfChange(request.text, entry, String(input.content))),
    );
    if (!evidence) throw new Error(NOT_ASKED);
    // The person is shown what is gone, since the wrong entry may have been replaced.
    return { ...(await save(input, evidence, id)), before: entry?.content };
  };
  const save = async (input: Input, evidence: MemoryEvidence, id?: string) => {
    const content = String(input.content);
    const unsaid = await findUnsaid(content.match(LONG_NUMBER) ?? []);
    if (unsaid && !shown.has(unsaid)) {
      shown.add(unsaid);
      throw new Error(`没有保存：用户没有说过“${unsaid}”。${CHECK_OR_REPEAT}`);
    }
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
        const mayRead = requests().some(({ text }) => isMemoryManagementRequest(text) || saysOneOf(INSPECTION, text));
        const found = memory.search(String(query ?? ""), 8, within, mayRead);
        return { enabled: state.enabled, entries: found.map(briefly) };
      },
      ["query"],
    ),
    tool(
      "memory_write",
      "用户希望以后也记得时，保存他说的个人长期事实或偏好，照他的原话写，只把“他们”“这家”这类词（转贴的话里还有“我”）换成他说过的名称；先搜索去重，已有条目使用 memory_update。凭据永不保存。",
      { content: CONTENT, topic: TOPIC },
      add,
    ),
    tool(
      "memory_update",
      "用户明确纠正或修改记忆时更新已有条目。保留通用偏好，只为条件化例外补充适用范围。",
      { id: TEXT, content: CONTENT, topic: TOPIC },
      change,
    ),
    tool(
      "memory_delete",
      "用户明确要求忘记时删除条目及其历史。删除后不得再次从旧对话恢复。",
      { id: TEXT },
      async ({ id }) => {
        const { entries } = memory.read();
        const entry = entries.find((each) => each.id === id);
        const isAsked = findRequest(
          (request) =>
            asksForRemoval(request) || (entry !== undefined && tellsOfDeletion(request.text, entry, entries)),
        );
        if (!isAsked) throw new Error(NOT_ASKED);
        await memory.delete(String(id));
        return { deleted: true, entry: entry && briefly(entry) };
      },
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

const CORRECT_OR_REPEAT =
  "如果这次是更正或补充，用 memory_update 修改那一条，不要留下两条矛盾的记忆；确实是另一回事，就再调用一次 memory_write。";

function briefly({ id, topic, content }: PersonalMemoryEntry) {
  return { id, topic, content };
}
