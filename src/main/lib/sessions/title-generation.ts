// Names new sessions after their first real message. The session's own model is asked; a title that the user has given
// is never replaced, also when it was given while the model was thinking.
import { isDefaultAgentSessionTitle } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta, GenerateAgentTitleInput } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel, ModelProvider } from "@velmora/shared/types/model-channel.ts";
import { nameReferences } from "@velmora/shared/utils/mention-tokens.ts";
import type { SessionIndex, SessionTranscripts } from "./session-store.ts";
import {
  createFallbackTitle,
  firstSubstantiveUserMessage,
  isTrivialTitleMessage,
  sanitizeGeneratedTitle,
  stripAttachedFiles,
  TITLE_PROMPT,
} from "./title-text.ts";

const MAX_ATTEMPTS = 2;
/** No requests can be made with these subscriptions any more. */
const PROVIDERS_WITHOUT_REQUEST: readonly ModelProvider[] = ["xai", "openai-codex"];
export const PROVIDERS_WITH_FALLBACK: readonly ModelProvider[] = ["opencode-go-openai", "custom"];

export interface TitleNeeds {
  sessions: Pick<SessionIndex, "getAgentSessionMeta" | "updateAgentSessionMeta"> &
    Pick<SessionTranscripts, "readMessages">;
  listModelChannels(): ModelChannel[];
  /** The credential of one request, and its return. */
  authorize(channel: ModelChannel, sessionId: string | undefined): Promise<string>;
  release(credential: string): Promise<void>;
  /** Sends one prompt to the channel's model. Null when it fails. */
  requestTitle(channel: ModelChannel, apiKey: string, modelId: string, prompt: string): Promise<unknown>;
}

export interface SessionTitles {
  /** Returns a title, but doesn't rename the session. */
  generateTitle(input: GenerateAgentTitleInput, signal?: AbortSignal): Promise<string | null>;
  /** Gives the session a title if it has none of its own yet. Never fails. */
  autoGenerateTitle(
    input: GenerateAgentTitleInput & { sessionId: string },
    onTitleUpdated: (title: string) => void,
    signal?: AbortSignal,
  ): Promise<void>;
}

export function createSessionTitles(needs: TitleNeeds): SessionTitles {
  const { sessions } = needs;

  const generateTitle: SessionTitles["generateTitle"] = async (input, signal) => {
    const { channelId, modelId, sessionId } = input;
    const message = stripAttachedFiles(input.userMessage);
    if (signal?.aborted || !message) return null;
    console.log("[Agent 标题生成] 开始生成标题:", { channelId, modelId });
    const channel = findModelChannel(needs, channelId);
    if (!channel) return null;

    const isOfficial = channel.officialCloud !== undefined;
    if (PROVIDERS_WITHOUT_REQUEST.includes(channel.provider) || (isOfficial && !sessionId)) {
      return createFallbackTitle(message);
    }
    let credential: string | undefined;
    try {
      credential = await needs.authorize(channel, sessionId);
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
        const answer = await needs.requestTitle(channel, credential, modelId, TITLE_PROMPT + message);
        if (signal?.aborted) return null;
        const title = answer ? sanitizeGeneratedTitle(answer) : null;
        if (title) return title;
      }
      console.warn("[Agent 标题生成] API 未返回可用标题");
    } catch (error) {
      console.warn("[Agent 标题生成] 生成失败:", error);
    } finally {
      if (credential !== undefined) await needs.release(credential);
    }
    return isOfficial || PROVIDERS_WITH_FALLBACK.includes(channel.provider) ? createFallbackTitle(message) : null;
  };

  const findQuestion = async (sessionId: string): Promise<string | undefined> => {
    for await (const message of sessions.readMessages(sessionId)) {
      const question = firstSubstantiveUserMessage([message]);
      if (question) return question;
    }
    return undefined;
  };

  return {
    generateTitle,
    async autoGenerateTitle(input, onTitleUpdated, signal) {
      const { sessionId } = input;
      try {
        const session = sessions.getAgentSessionMeta(sessionId);
        if (signal?.aborted || !mayBeRenamed(session)) return;
        const question = (await findQuestion(sessionId)) ?? input.userMessage;
        const basis = nameReferences(question, (id) => sessions.getAgentSessionMeta(id)?.title);
        const isTrivial = isTrivialTitleMessage(basis);
        if (isTrivial && !isDefaultAgentSessionTitle(session.title)) return;
        const fallback = createFallbackTitle(basis);
        const title = isTrivial ? fallback : await generateTitle({ ...input, userMessage: basis }, signal);
        if (!title || signal?.aborted || !mayBeRenamed(sessions.getAgentSessionMeta(sessionId))) return;
        const isProvisional = isTrivial || title === fallback;
        sessions.updateAgentSessionMeta(sessionId, { title, autoTitleFallback: isProvisional ? title : undefined });
        onTitleUpdated(title);
        console.log(`[Agent 编排] 自动标题生成完成: ${sessionId}`);
      } catch (error) {
        if (!signal?.aborted) console.warn("[Agent 编排] 自动标题生成失败:", error);
      }
    },
  };
}

/** True if the session still has a default title or an automatic one. */
function mayBeRenamed(session: AgentSessionMeta | undefined): session is AgentSessionMeta {
  if (!session) return false;
  const { title, autoTitleFallback } = session;
  return isDefaultAgentSessionTitle(title) || (Boolean(autoTitleFallback) && autoTitleFallback === title);
}

function findModelChannel({ listModelChannels }: TitleNeeds, channelId: string): ModelChannel | undefined {
  try {
    const channel = listModelChannels().find(({ id }) => id === channelId);
    if (!channel) console.warn("[Agent 标题生成] 渠道不存在:", channelId);
    return channel;
  } catch (error) {
    console.warn("[Agent 标题生成] 渠道解析失败:", error);
    return undefined;
  }
}
