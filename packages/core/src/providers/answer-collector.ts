// Gathers the events of one streamed answer into its text, its thinking and its tool calls.
import type {
  ProviderStreamEvent,
  ProviderStreamResult,
  ProviderToolCall,
  ThinkingBlock,
  ToolCallMetadata,
} from "@velmora/shared/types/provider-adapter.ts";
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";

interface PendingCall {
  name: string;
  /** JSON text, gathered piece by piece. */
  arguments: string;
  metadata: ToolCallMetadata;
}

export class AnswerCollector {
  #content = "";
  #reasoning = "";
  #stopReason: string | undefined;
  readonly #thinkingBlocks: ThinkingBlock[] = [];
  readonly #items: object[] = [];
  #currentBlock: ThinkingBlock | undefined;
  /** By id, in the order in which they were first started. */
  readonly #calls = new Map<string, PendingCall>();
  readonly #idsByOutputIndex = new Map<string, string>();
  #currentCallId: string | undefined;

  accept(event: ProviderStreamEvent): void {
    switch (event.type) {
      case "chunk":
        this.#content += event.delta;
        break;
      case "reasoning":
        this.#reasoning += event.delta;
        this.#thinkingBlock().thinking += event.delta;
        break;
      case "reasoning_signature": {
        const block = this.#thinkingBlock();
        block.signature = (block.signature ?? "") + event.signature;
        break;
      }
      case "reasoning_block_start":
        this.#startBlock().redacted = event.redacted;
        break;
      case "reasoning_block_stop":
        this.#currentBlock = undefined;
        break;
      case "tool_call_start":
        this.#startCall(event);
        break;
      case "tool_call_delta":
        this.#extendCall(event);
        break;
      case "item":
        this.#items.push(event.item);
        break;
      case "done":
        this.#stopReason = event.stopReason ?? this.#stopReason;
        break;
    }
  }

  result(): ProviderStreamResult {
    const toolCalls = [...this.#calls].map(
      ([id, { name, arguments: text, metadata }]): ProviderToolCall => ({
        id,
        name,
        arguments: parseArguments(text),
        metadata,
      }),
    );
    return {
      content: this.#content,
      reasoning: this.#reasoning,
      thinkingBlocks: this.#thinkingBlocks,
      toolCalls,
      items: this.#items,
      stopReason: this.#stopReason ?? (toolCalls.length > 0 ? "tool_use" : undefined),
    };
  }

  #thinkingBlock(): ThinkingBlock {
    return this.#currentBlock ?? this.#startBlock();
  }

  #startBlock(): ThinkingBlock {
    const block: ThinkingBlock = { thinking: "" };
    this.#thinkingBlocks.push(block);
    this.#currentBlock = block;
    return block;
  }

  /**
   * Some providers report the start of a call twice. The call then keeps its place, and the arguments received so far.
   */
  #startCall({ toolCallId, toolName, metadata }: ProviderStreamEvent & { type: "tool_call_start" }): void {
    const known = this.#calls.get(toolCallId);
    this.#calls.set(toolCallId, {
      name: toolName,
      arguments: known?.arguments ?? "",
      metadata: { ...known?.metadata, ...metadata },
    });
    this.#currentCallId = toolCallId;
    const outputIndex = indexKey(metadata);
    if (outputIndex) this.#idsByOutputIndex.set(outputIndex, toolCallId);
  }

  #extendCall(event: ProviderStreamEvent & { type: "tool_call_delta" }): void {
    const byIndex = this.#idsByOutputIndex.get(indexKey(event.metadata));
    const call = this.#calls.get(event.toolCallId || byIndex || (this.#currentCallId ?? ""));
    if (call) call.arguments = event.finalArguments ?? call.arguments + event.argumentsDelta;
  }
}

function indexKey(metadata: ToolCallMetadata | undefined): string {
  const index = metadata?.outputIndex;
  return index === undefined || Number.isNaN(index) ? "" : String(index);
}

/**
 * If the arguments can't be parsed, the tool is called with none. It then reports which are missing, and the model can
 * try again.
 */
const parseArguments = (text: string) => parseJsonRecord(text) ?? {};
