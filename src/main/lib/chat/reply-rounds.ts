// Asks the model for a chat reply, and again with the results of its tools for as long as it calls some.
import { NO_TIMEOUT_MS, streamSSE } from "@velmora/core/providers/stream-reader.ts";
import type { ChatSendInput, ChatToolActivity, ConversationMessage, ReplyWait } from "@velmora/shared/types/chat.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { ContinuationMessage, ProviderStreamEvent } from "@velmora/shared/types/provider-adapter.ts";
import {
  ALREADY_HERE,
  type AnsweredCall,
  countRepeats,
  IN_CIRCLE,
  STOPPED_AFTER,
  sayInCircle,
  TOLD_AT,
} from "@velmora/shared/utils/answers/repeated-calls.ts";
import { WRITTEN_CALL, writesOnlyMarks } from "@velmora/shared/utils/answers/written-calls.ts";
import { readThoughts } from "@velmora/shared/utils/answers/written-thoughts.ts";
import { type ModelRefusal, SHORTEST_TOLD_WAIT_SECONDS } from "@velmora/shared/utils/errors/model-refusal.ts";
import { findDirectModel } from "../adapters/models/direct-requests.ts";
import { AGENT_RECOMMEND } from "../chat-tools/builtin-tools.ts";
import { executeToolCalls } from "../chat-tools/tool-calls.ts";
import { getEnabledTools } from "../chat-tools/tool-registry.ts";
import { isImageAttachment } from "../files/attachments.ts";
import { createMediaPayloadTransformer } from "../media/media-links.ts";
import { runWithModelRoute } from "../models/model-route.ts";
import { MAX_REFUSALS_IN_A_ROW, REFUSED_RESULT } from "../run/refused-notes.ts";
import { untilAborted } from "../run/until-aborted.ts";
import { enrichHistoryWithDocuments, enrichMessageWithDocuments, readPictures } from "./history.ts";
import type { ReplyCredential } from "./reply-credential.ts";
import { ModelFailure } from "./reply-failure.ts";
import { type LiveAnswer, type LiveListener, readReply, showLive } from "./reply-reading.ts";
import type { ReplySignals } from "./running-replies.ts";

const MAX_TOOL_ROUNDS = 999;
/** The suggestion to go on in a session is an answer of its own. */
export const isSuggestion = (activity: ChatToolActivity): boolean =>
  activity.type === "result" && activity.toolName === AGENT_RECOMMEND.definition.name && !activity.isError;
const ANSWER_NOW = "（工具已经执行完毕。请现在用文字答复用户。）";

export interface ReplyListener extends LiveListener {
  onToolActivity(activity: ChatToolActivity): void;
  /** The provider is busy. The reply goes on then. */
  onWait(waiting: ReplyWait): void;
}

/** How a reply has ended. */
export interface ReplyEnd {
  /** It was cut off at the model's length limit. */
  cutShort?: true;
  asWritten?: string;
}

interface ReplyOrder {
  input: ChatSendInput;
  /** The earlier messages that the model gets. */
  history: ConversationMessage[];
  /** What the model is told of the person. */
  aboutPerson: Promise<string>;
  channel: ModelChannel;
  credential: ReplyCredential;
  signals: ReplySignals;
  listener: ReplyListener;
}

/** Rejects if the reply is stopped. */
export async function writeReply(order: ReplyOrder): Promise<ReplyEnd> {
  const { input, channel, credential, signals, listener } = order;
  const { conversationId, modelId, attachments, thinkingEnabled } = input;
  const signal = signals.stop;
  let history = await unless(signal, () => enrichHistoryWithDocuments(order.history.map(asWrittenBy(modelId))));
  const userMessage = await unless(signal, () => enrichMessageWithDocuments(input.userMessage, attachments));
  const officialCloud = channel.officialCloud && { baseUrl: channel.baseUrl, getApiKey: credential.current };
  const { tools, systemPromptAppend } = getEnabledTools(input.enabledToolIds, { officialCloud: !!officialCloud });
  const aboutPerson = await unless(signal, () => order.aboutPerson);
  const systemMessage =
    (input.systemMessage ?? "") + (systemPromptAppend ?? "") + (aboutPerson && `\n\n${aboutPerson}`);
  const { adapter, target, isBlind } = await findDirectModel(channel, modelId);
  if (isBlind && attachments?.some(({ mediaType }) => isImageAttachment(mediaType))) {
    throw new Error(`${modelId} 看不了图片，请换一个能看图的模型再发送`);
  }
  const pictures = await unless(signal, () => readPictures(attachments));
  const continuationMessages: ContinuationMessage[] = [];
  const marksOnly = writesOnlyMarks(modelId, channel.officialCloud?.dialect?.maker);
  const isSlow = channel.officialCloud?.loadsSlowly === true;

  async function ask(mayCallTools: boolean) {
    signal.throwIfAborted();
    const apiKey = await credential.current();
    const request = adapter.buildStreamRequest({
      ...target,
      apiKey,
      thinkingEnabled,
      systemMessage,
      history,
      userMessage,
      attachments,
      continuationMessages,
      readImageAttachments: () => pictures,
      tools: mayCallTools ? tools : undefined,
    });
    return runWithModelRoute(
      async () => {
        if (officialCloud && mayCallTools) {
          const media = { baseUrl: channel.baseUrl, apiKey, sessionId: conversationId, signal };
          request.body = JSON.stringify(await createMediaPayloadTransformer(media)(JSON.parse(request.body)));
        }
        const onBusy = ({ message }: ModelRefusal, delayMs: number) => {
          if (delayMs >= SHORTEST_TOLD_WAIT_SECONDS * 1000) listener.onWait({ message, until: Date.now() + delayMs });
        };
        const timeoutMs = isSlow ? NO_TIMEOUT_MS : undefined;
        const hasText = continuationMessages.some((said) => said.role === "assistant" && said.content.trim());
        const offered = (mayCallTools && tools) || [];
        const live = showLive(withGap(listener, hasText ? "\n\n" : ""), offered);
        const onEvent = forwardTo(listener, live);
        const said = await streamSSE({ request, adapter, signal, timeoutMs, onBusy, onEvent }).catch((error) => {
          throw new ModelFailure(error);
        });
        const read = readReply(said, offered, heard, marksOnly);
        live.end(read);
        return read;
      },
      isSlow ? { httpIdleTimeoutMs: 0 } : {},
    );
  }

  let refusals = 0;
  /** Asks again without what the provider has refused, if the person's own message isn't the reason. */
  async function askOn(mayCallTools: boolean): ReturnType<typeof ask> {
    try {
      return await ask(mayCallTools);
    } catch (failure) {
      const cause = failure instanceof ModelFailure ? failure.refusal : undefined;
      const last = continuationMessages.at(-1);
      if (cause === "too-long" && history.length > 0) {
        history = withoutOlderHalf(history);
      } else if (cause === "content" && last?.role === "tool" && ++refusals < MAX_REFUSALS_IN_A_ROW) {
        last.results = last.results.map((result) => ({ ...result, content: REFUSED_RESULT }));
      } else {
        throw failure;
      }
      return askOn(mayCallTools);
    }
  }

  const heard = () => [
    userMessage,
    ...history.flatMap(({ role, content }) => (role === "user" ? content : [])),
    ...continuationMessages.flatMap((turn) => (turn.role === "tool" ? turn.results.map(({ content }) => content) : [])),
  ];
  const answered: AnsweredCall[] = [];
  let isToldOfFault = false;
  let isAskedForWords = false;
  let hasSuggested = false;
  const onResult = (activity: ChatToolActivity) => {
    hasSuggested ||= isSuggestion(activity);
    listener.onToolActivity(activity);
  };
  for (let round = 0; round < MAX_TOOL_ROUNDS; round++) {
    const { stopReason, fault, ...said } = await askOn(true);
    if (fault) {
      if (isToldOfFault) throw new ModelFailure(new Error(WRITTEN_CALL + fault));
      isToldOfFault = true;
      const call = { id: "call_unread", name: tools![0]!.name, arguments: {}, metadata: {} };
      const content = `Your tool call was written as text and was not carried out: ${fault}. Call the tool again, or answer the user.`;
      const results = [{ toolCallId: call.id, content, isError: true }];
      continuationMessages.push({ role: "assistant", ...said, toolCalls: [call] }, { role: "tool", results });
      continue;
    }
    if (said.toolCalls.length === 0 || stopReason !== "tool_use") {
      const last = continuationMessages.at(-1);
      const hasAnswer = readThoughts(said.content).text.trim() || hasSuggested;
      // If the person had to try again, the tools would be carried out a second time.
      if (!hasAnswer && last?.role === "tool" && !isAskedForWords) {
        isAskedForWords = true;
        last.results.at(-1)!.content += `\n${ANSWER_NOW}`;
        continue;
      }
      const all = [
        ...continuationMessages.flatMap((turn) => (turn.role === "assistant" ? turn.content : [])),
        said.content,
      ];
      return {
        ...(stopReason === "max_tokens" && { cutShort: true }),
        ...(all.some((text) => readThoughts(text).thinking) && { asWritten: all.filter(Boolean).join("\n\n") }),
      };
    }
    const results = await unless(signals.quit, () => executeToolCalls(said.toolCalls, { officialCloud, onResult }));
    answered.push(...said.toolCalls.map((call, index) => ({ ...call, result: results[index]!.content })));
    const repeats = countRepeats(answered).slice(-results.length);
    if (repeats.at(-1)! >= STOPPED_AFTER) {
      throw new ModelFailure(new Error(IN_CIRCLE + sayInCircle(said.toolCalls.at(-1)!.name)));
    }
    for (const [index, count] of repeats.entries()) {
      if (count >= TOLD_AT) results[index]!.content += `\n${ALREADY_HERE}`;
    }
    continuationMessages.push({ role: "assistant", ...said }, { role: "tool", results });
  }
  console.warn(`[聊天服务] 工具调用已达上限（${MAX_TOOL_ROUNDS} 轮），请求最后的回复`);
  await askOn(false);
  return {};
}

/** Other models don't get the thoughts. */
const asWrittenBy = (modelId: string) => (message: ConversationMessage) =>
  message.asWritten && message.model === modelId ? { ...message, content: message.asWritten } : message;

/** The newer half, from a message of the person on. */
function withoutOlderHalf(history: ConversationMessage[]): ConversationMessage[] {
  const newer = history.slice(Math.ceil(history.length / 2));
  const first = newer.findIndex(({ role }) => role === "user");
  return first < 0 ? [] : newer.slice(first);
}

/** `gap` goes before the text of an answer, to keep it apart from what was said before a tool call. */
function withGap({ onText, onReasoning }: LiveListener, gap: string): LiveListener {
  let before = gap;
  return {
    onReasoning,
    onText(delta, back) {
      onText(before + delta, back);
      before = "";
    },
  };
}

/** Passes the events of one answer on. Some protocols announce a tool call twice. */
function forwardTo(listener: ReplyListener, live: LiveAnswer): (event: ProviderStreamEvent) => void {
  const started = new Set<string>();
  return (event) => {
    if (event.type === "chunk") {
      if (event.delta) live.add(event.delta);
    } else if (event.type === "reasoning") listener.onReasoning(event.delta);
    else if (event.type === "tool_call_start" && !started.has(event.toolCallId)) {
      started.add(event.toolCallId);
      listener.onToolActivity({ type: "start", toolCallId: event.toolCallId, toolName: event.toolName });
    }
  };
}

/** For work that can't be aborted: once the signal has fired, nobody begins it or waits for it. */
async function unless<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
  signal.throwIfAborted();
  return untilAborted(work(), signal);
}
