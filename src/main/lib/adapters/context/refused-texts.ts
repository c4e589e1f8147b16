// Takes texts that a provider refuses out of the conversation. Otherwise they would be sent again with every later
// request, and the session would be stuck for good.
import type { SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import { parseContentError } from "@velmora/shared/utils/content-scan.ts";
import { readRefusal } from "@velmora/shared/utils/errors/model-refusal.ts";
import { tellsOfRefusedContent } from "@velmora/shared/utils/errors/refused-content.ts";
import type {
  AgentMessage,
  AssistantMessage,
  ExtensionFactory,
  ToolResultMessage,
} from "../../agent-loop/agent-loop.ts";
import { MAX_REFUSALS_IN_A_ROW, REFUSED_MESSAGE, REFUSED_RESULT } from "../../run/refused-notes.ts";
import { isAssistantPiMessage } from "../messages/loop-messages.ts";

/** The program itself has found a term that the model's channel doesn't accept. The person decides how to go on. */
const OWN_REVIEW = "MODEL_CONTENT_REVIEW_REQUIRED";

/** One part of the conversation as the model gets it. */
interface Part {
  id: string;
  message: AgentMessage;
}

export interface RefusedTextsOptions {
  /** Shows the person a line in the conversation. */
  report(message: Omit<SDKSystemMessage, "type">): void;
  /** Called when a message of the person was taken out. */
  onMessageRemoved(): void;
}

export class RefusedTexts {
  /** Refusals since the provider has last accepted anything new. */
  #inARow = 0;
  /** The next request contains nothing new. */
  #isRepeated = false;
  #goesOn = false;

  /** True once after a refusal, if the run goes on in spite of it. */
  takeGoesOn(): boolean {
    const goesOn = this.#goesOn;
    this.#goesOn = false;
    return goesOn;
  }

  createExtension({ report, onMessageRemoved }: RefusedTextsOptions): ExtensionFactory {
    return (api) => {
      api.on("message_end", ({ message }) => {
        if (!isAssistantPiMessage(message) || message.stopReason === "error") return;
        if (!this.#isRepeated) this.#inARow = 0;
        this.#isRepeated = false;
      });
      api.on("agent_before_settle", ({ entries, context }) => {
        const parts = context.contextEntries.flatMap(({ sourceEntry, messages }) =>
          messages.map((message) => ({ id: sourceEntry.id, message })),
        );
        const failed = parts.at(-1);
        if (!failed || !isAssistantPiMessage(failed.message) || !isRefusedContent(failed.message)) return undefined;
        this.#inARow++;
        const isOwnReview = parseContentError(failed.message.errorMessage ?? "")?.code === OWN_REVIEW;
        const since = partsSinceAccepted(parts);
        const refused = isOwnReview ? since : findRefused(since);
        const isOwnMessage = refused.some(({ id }) => id === parts.findLast(isFromPerson)?.id);
        const isOver = isOwnReview || isOwnMessage || this.#inARow >= MAX_REFUSALS_IN_A_ROW;
        if (refused.some(isFromPerson)) onMessageRemoved();
        if (!isOver) {
          const results = refused.map(({ message }) => message).filter((message) => message.role === "toolResult");
          if (results.length > 0)
            report({ subtype: "text_refused", message: describe(failed.message, results, parts) });
          this.#isRepeated = true;
          this.#goesOn = true;
        }
        const edit = (targetId: string, content?: string) =>
          ({ type: "context_edit", targetId, replacement: content ? { content } : null }) as const;
        return {
          entries: [
            ...entries,
            ...refused.map(({ id, message }) => {
              if (message.role === "toolResult") return edit(id, REFUSED_RESULT);
              return edit(id, isOwnReview ? undefined : REFUSED_MESSAGE);
            }),
            edit(failed.id),
          ],
          continue: !isOver,
        };
      });
    };
  }
}

function isRefusedContent({ stopReason, errorMessage = "", content }: AssistantMessage): boolean {
  // Whatever has been said already stays, with the error behind it.
  if (stopReason !== "error" || content.length > 0) return false;
  const contentError = parseContentError(errorMessage);
  return contentError ? contentError.code !== "MODEL_UPSTREAM_AUTH_FAILED" : tellsOfRefusedContent(errorMessage);
}

const isFromPerson = ({ message }: Part) => message.role === "user" && textOf(message) !== REFUSED_MESSAGE;

/** What has come after the last request that was accepted: results of tools and messages of the person. */
function partsSinceAccepted(parts: readonly Part[]): Part[] {
  const accepted = parts.findLastIndex(
    ({ message }) => isAssistantPiMessage(message) && message.stopReason !== "error",
  );
  return parts
    .slice(accepted + 1)
    .filter(
      (part) => isFromPerson(part) || (part.message.role === "toolResult" && textOf(part.message) !== REFUSED_RESULT),
    );
}

/**
 * The provider doesn't say what it has refused. Results of tools are the most likely, then earlier messages that never
 * got an answer, and then the latest message.
 */
function findRefused(since: Part[]): Part[] {
  const results = since.filter(({ message }) => message.role === "toolResult");
  if (results.length > 0) return results;
  const messages = since.filter(isFromPerson);
  return messages.length > 1 ? messages.slice(0, -1) : messages;
}

function textOf(message: AgentMessage): string | undefined {
  if (!("content" in message)) return undefined;
  if (typeof message.content === "string") return message.content;
  const [first] = message.content ?? [];
  return first?.type === "text" ? first.text : undefined;
}

/** Arguments that tell a person what a tool has read. */
const TELLING_ARGUMENTS = ["url", "path", "file_path", "query", "command"];
const MAX_NAME_LENGTH = 80;

function describe(failed: AssistantMessage, results: ToolResultMessage[], parts: readonly Part[]): string {
  const calls = parts.flatMap(({ message }) => (isAssistantPiMessage(message) ? message.content : []));
  const names = results.map(({ toolCallId, toolName }) => {
    const call = calls.find((block) => block.type === "toolCall" && block.id === toolCallId);
    const given = call?.type === "toolCall" ? call.arguments : {};
    const told = TELLING_ARGUMENTS.map((name) => given[name]).find((value) => typeof value === "string");
    return `“${String(told ?? toolName).slice(0, MAX_NAME_LENGTH)}”`;
  });
  const by = readRefusal(failed.errorMessage ?? "")?.by ?? "当前模型渠道";
  return `${by} 拒绝了工具读到的内容：${[...new Set(names)].join("、")}。已略过并继续，换一个模型可能可以读。`;
}
