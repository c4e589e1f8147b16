// A run in progress: what it has produced since its last save, the message that is being written, and the mode in which
// its tools are judged.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type {
  ChangedFile,
  SDKAssistantDeltaMessage,
  SDKAssistantMessage,
  SDKMessage,
} from "@velmora/shared/types/agent-message.ts";
import { applyAssistantDeltasToPreview } from "@velmora/shared/utils/assistant-preview.ts";
import { isPersistableSDKSystemMessage } from "@velmora/shared/utils/compact-status.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { hasToolResult } from "@velmora/shared/utils/tool-results.ts";
import type { ChangeCollection } from "../files/changed-files.ts";
import { findOutsideFiles } from "../files/outside-files.ts";
import type { SessionTranscripts } from "../sessions/session-store.ts";
import type { WorkClock } from "./work-clock.ts";

export interface NewRun {
  sessionId: string;
  startedAt: number;
  runGeneration: number;
  /** The user's stop aborts it. */
  stop: AbortSignal;
}

interface SaveOptions {
  /** How long the run has taken so far. */
  durationMs?: number;
  /** The uuid of a user message. The saved messages go before it, and not to the end of the transcript. */
  beforeMessage?: string;
}

/** Saved where the person has stopped a run, since the session itself only knows about its latest run. */
export const STOP_MARK: SDKMessage = { type: "system", subtype: "stopped" };

export type PersistRunMessages = (messages: readonly SDKMessage[], options: SaveOptions) => void;

export class ActiveRun {
  readonly sessionId: string;
  readonly startedAt: number;
  readonly runGeneration: number;
  readonly stop: AbortSignal;
  permissionMode: VelmoraPermissionMode;
  /**
   * Whether the agent is planning. Together with `beganPlanning`, this only decides what is offered at the end of the
   * run.
   */
  isPlanning: boolean;
  readonly beganPlanning: boolean;
  /** Whether the agent has prepared a workflow. The person confirms its card, in place of a plan. */
  hasPreparedWorkflow = false;
  /** Whether the run could be resumed, as its query has last reported. */
  durablePending: boolean | undefined;
  /** Collects the files that the run changes. Set as soon as the run's folders are known. */
  changes: ChangeCollection | undefined;
  /** Set when the query begins. */
  clock: WorkClock | undefined;
  /** The tool calls for which the person was asked. */
  readonly askedCalls = new Set<string>();
  readonly #persist: PersistRunMessages;
  #unsaved: SDKMessage[] = [];
  /** All messages since the last result, saved or not. */
  #turn: SDKMessage[] = [];
  #preview: SDKAssistantMessage | undefined;
  #changedFiles: ChangedFile[] | undefined;
  /** What was last told of the changed files. */
  #fileRecord: SDKMessage | undefined;
  readonly #commands: string[] = [];
  #reply = "";
  /** The reply that was being written when another message joined the turn. It is saved before that message. */
  #interrupted: { replyUuid: string | undefined; messageUuid: string } | undefined;

  constructor(
    { sessionId, startedAt, runGeneration, stop }: NewRun,
    permissionMode: VelmoraPermissionMode,
    persist: PersistRunMessages,
  ) {
    this.sessionId = sessionId;
    this.startedAt = startedAt;
    this.runGeneration = runGeneration;
    this.stop = stop;
    this.permissionMode = permissionMode;
    this.isPlanning = permissionMode === "plan";
    this.beganPlanning = this.isPlanning;
    this.#persist = persist;
  }

  /** The messages that are not saved yet, the one that is being written, and the changed files. */
  liveMessages(): SDKMessage[] {
    const live = this.#preview ? [...this.#unsaved, { ...this.#preview, _partial: true }] : [...this.#unsaved];
    return this.#fileRecord ? [...live, this.#fileRecord] : live;
  }

  turnMessages(): readonly SDKMessage[] {
    return this.#turn;
  }

  preview({ uuid, delta }: SDKAssistantDeltaMessage): void {
    const empty: SDKAssistantMessage = { type: "assistant", uuid, message: { content: [] }, parent_tool_use_id: null };
    this.#preview = applyAssistantDeltasToPreview(this.#preview?.uuid === uuid ? this.#preview : empty, [delta]);
  }

  endPreview(): void {
    this.#preview = undefined;
  }

  /** Notes that a message has joined the turn. All before it, and the message itself, must have been saved. */
  join(messageUuid: string): void {
    const replyUuid = this.#preview?.uuid;
    if (replyUuid && replyUuid !== this.#interrupted?.replyUuid) this.#interrupted = { replyUuid, messageUuid };
  }

  keep(message: SDKMessage): void {
    this.#unsaved.push(message);
    this.#turn.push(message);
    if (message.type === "assistant") this.#noteWork(message);
    if (message.type !== "assistant" || message.uuid !== this.#interrupted?.replyUuid) return;
    this.save(this.#interrupted?.messageUuid);
    this.#interrupted = undefined;
  }

  /** Looks which files have changed. Called when the query is over, before the run ends. */
  async findChangedFiles(): Promise<void> {
    if (!this.changes) return;
    const { startedAt, changes } = this;
    const inside = await changes.end();
    const work = { startedAt, folders: changes.folders, commands: this.#commands, reply: this.#reply };
    const outside = await findOutsideFiles(work);
    this.#changedFiles = inside || outside.length > 0 ? [...(inside ?? []), ...outside] : undefined;
  }

  #noteWork({ message: { content } }: SDKAssistantMessage): void {
    for (const block of content) {
      if (block.type === "tool_use" && typeof block.input.command === "string")
        this.#commands.push(block.input.command);
    }
    // The last words of a run are its reply.
    this.#reply = contentTexts(content).join("\n") || this.#reply;
  }

  /** The message that tells of the changed files. Each one replaces the run's earlier one. */
  recordFiles(files: ChangedFile[]): SDKMessage {
    this.#fileRecord = { type: "system", subtype: "files_changed", uuid: `files-${this.startedAt}`, files };
    return this.#fileRecord;
  }

  /** Keeps the last such message, by which the results of the run can be found later. */
  keepChangedFiles(): SDKMessage | undefined {
    const record = this.#changedFiles && this.recordFiles(this.#changedFiles);
    if (record) this.keep(record);
    this.#changedFiles = undefined;
    this.#fileRecord = undefined;
    return record;
  }

  /** Saves the messages that are not in the transcript yet. If that fails, the next call tries again. */
  save(beforeMessage?: string): void {
    this.#persist(this.#unsaved, { durationMs: this.clock?.elapsedMs(), beforeMessage });
    this.#unsaved = [];
  }

  endTurn(): void {
    this.#turn = [];
  }
}

/** Whether the transcript keeps the message. The user's own messages are saved when they are sent. */
export function belongsInTranscript(message: SDKMessage): boolean {
  switch (message.type) {
    case "assistant":
    case "result":
      return true;
    case "user":
      return hasToolResult(message);
    case "system":
      return isPersistableSDKSystemMessage(message) || ["files_changed", "stopped"].includes(message.subtype);
    default:
      return false;
  }
}

/** Saves what belongs there, in one write. */
export function persistSDKMessages(
  transcripts: Pick<SessionTranscripts, "appendSDKMessages" | "insertSDKMessagesBefore">,
  sessionId: string,
  messages: readonly SDKMessage[],
  { durationMs, beforeMessage }: SaveOptions = {},
): void {
  const _createdAt = Date.now();
  const stamp = (message: SDKMessage): SDKMessage => {
    if (typeof message._createdAt === "number") return message;
    const isEnd = message.type === "result" || message === STOP_MARK;
    const _durationMs = isEnd ? durationMs : undefined;
    return { ...message, _createdAt, ...(_durationMs !== undefined && { _durationMs }) };
  };
  const lines = messages.filter(belongsInTranscript).map(stamp);
  if (beforeMessage) transcripts.insertSDKMessagesBefore(sessionId, beforeMessage, lines);
  else transcripts.appendSDKMessages(sessionId, lines);
}

const VISIBLE_TASK_SUBTYPES: readonly string[] = ["task_started", "task_progress", "task_notification"];

/** Whether the user sees something of the message. A run without any such message has given no answer. */
export function isVisibleRunMessage(message: SDKMessage): boolean {
  if ("isReplay" in message && message.isReplay) return false;
  switch (message.type) {
    case "assistant":
      return Boolean(message.error) || (message.message?.content ?? []).some(isVisibleBlock);
    case "user":
      return hasToolResult(message);
    case "system":
      return isPersistableSDKSystemMessage(message) || VISIBLE_TASK_SUBTYPES.includes(message.subtype);
    default:
      return false;
  }
}

function isVisibleBlock(block: SDKAssistantMessage["message"]["content"][number]): boolean {
  if (block.type === "text") return block.text.trim() !== "";
  if (block.type === "thinking") return block.thinking.trim() !== "";
  return block.type === "tool_use" || Object.keys(block).length > 1;
}
