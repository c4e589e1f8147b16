// The record of a session's run: one SQLite file from which an interrupted run is resumed. It holds the run's prompt,
// the lines of the agent loop's session, the messages that wait, those that were already shown, and one row for each
// tool call. One process at a time owns the record; the lock ends with the process.
//
// The core opens records too, to cancel a run, so this file must not load the agent loop.

import { join } from "node:path";
import type { DatabaseSync, SQLInputValue, StatementSync } from "node:sqlite";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { haltedTool, printedBeforeStop } from "@velmora/shared/utils/tool-results.ts";
import { normalizePiToolResultDetails } from "../tools/plain-data.ts";
import { type OpenRecordOptions, openRecordFile } from "./record-file.ts";

export interface AdmittedRun {
  runId: string;
  userMessageUuid: string;
  prompt: string;
}

export interface StoredRun extends AdmittedRun {
  /** Whether the run's own prompt is already part of the conversation. */
  promptPlaced: boolean;
  /** The agent loop's session at the last checkpoint. */
  sessionId?: string;
  sessionFile?: string;
  leafId?: string;
}

/** A message that the run has accepted, but that isn't part of the conversation yet. */
export interface QueuedInput {
  id: string;
  /** The text as it will be placed. */
  content: string;
  priority: "now" | "next";
  /** Absent for an instruction that was given when resuming. */
  interrupt?: boolean;
}

/** A message already shown, with the session entry it belongs to. */
export interface UiReceipt {
  entryId: string;
  message: SDKMessage;
}

/**
 * Whether the entry is the message itself, which is a reply. It isn't for a step that another tool has made, and for
 * what a pause has cut off: they only stand behind it.
 */
export function isEntryOfReply({ message }: UiReceipt): boolean {
  return message.type === "assistant" && !message.parent_tool_use_id && message.message.stop_reason !== "aborted";
}

/** The entry of a user message. */
export interface PlacedPrompt {
  entryId: string;
  uuid: string;
}

export interface Checkpoint {
  sessionId: string;
  sessionFile: string;
  leafId?: string;
  /** The session's header and entries, from line `from` on. Lines before it are stored already. */
  lines: string[];
  from: number;
  promptPlaced?: boolean;
  /** The user message that has now become part of the conversation, and so is no longer queued. */
  prompt?: PlacedPrompt;
  receipts?: UiReceipt[];
}

export type RunExecutor = (run: StoredRun, signal: AbortSignal) => Promise<void>;

type RunStatus = "pending" | "completed" | "aborted" | "failed";
type CallStatus = "started" | "completed" | "failed" | "aborted";
type ToolReceipt = { ok: true; result: unknown } | { ok: false; error: string };

/** The error if a session gets a new run while it has an unfinished one. */
export const UNFINISHED_RUN = "这项工作有未完成的任务，请先恢复或取消。";
const CLOSED_MESSAGE = "The run record is closed";

export class RunRecord {
  /** Waits while an earlier run still holds the record in `folder`. */
  static async open(folder: string, options?: OpenRecordOptions): Promise<RunRecord> {
    return new RunRecord(await openRecordFile(folder, options));
  }

  readonly #database: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #closed = Promise.withResolvers<never>();
  #isOpen = true;
  #current: { abort: AbortController; settled: Promise<void> } | undefined;
  readonly #calls = new Map<string, { abort: AbortController; result: Promise<unknown> }>();

  private constructor(database: DatabaseSync) {
    this.#database = database;
    this.#closed.promise.catch(() => {});
  }

  pending(): StoredRun | undefined {
    return this.#stored("pending");
  }

  completed(): StoredRun | undefined {
    return this.#stored("completed");
  }

  /** The agent loop's session file at the last checkpoint. */
  sessionContent(): string | undefined {
    const lines = this.#all("SELECT line FROM session_line ORDER BY n").map((row) => `${row.line}\n`);
    return lines.length > 0 ? lines.join("") : undefined;
  }

  /** How many of these lines, the header first, the record holds already; 0 when it holds another session's. */
  storedLines(sessionId: string, lineAt: (n: number) => string | undefined): number {
    const last = this.#get("SELECT n, line FROM session_line ORDER BY n DESC LIMIT 1");
    if (!last || this.#get("SELECT session_id FROM run")?.session_id !== sessionId) return 0;
    const header = this.#get("SELECT line FROM session_line WHERE n = 0");
    const n = Number(last.n);
    return lineAt(n) === last.line && lineAt(0) === header?.line ? n + 1 : 0;
  }

  /** Starts a new run, and deletes all of an earlier one except for its session. */
  admit(input: AdmittedRun): void {
    const change = () => {
      if (this.#status() === "pending") throw new Error(UNFINISHED_RUN);
      for (const table of ["queued_input", "placed_prompt", "receipt", "tool_call"]) this.#run(`DELETE FROM ${table}`);
      this.#run("UPDATE run SET input = ?, status = 'pending', error = NULL, prompt_placed = 0", JSON.stringify(input));
    };
    this.#onDisk(() => this.#transaction(change));
  }

  checkpoint({ lines, from, receipts = [], ...state }: Checkpoint): void {
    this.#transaction(() => {
      if (lines.length > 0) this.#run("DELETE FROM session_line WHERE n >= ?", from);
      lines.forEach((line, index) => {
        this.#run("INSERT INTO session_line (n, line) VALUES (?, ?)", from + index, line);
      });
      for (const { entryId, message } of receipts) {
        const text = JSON.stringify(normalizePiToolResultDetails(message));
        this.#run("INSERT INTO receipt (entry_id, message) VALUES (?, ?)", entryId, text);
      }
      if (state.prompt) {
        const { entryId, uuid } = state.prompt;
        this.cancelQueuedInput(uuid);
        this.#run("INSERT INTO placed_prompt (entry_id, uuid) VALUES (?, ?)", entryId, uuid);
      }
      this.#run(
        `UPDATE run SET session_id = ?, session_file = ?, leaf_id = coalesce(?, leaf_id),
          prompt_placed = coalesce(?, prompt_placed)`,
        state.sessionId,
        state.sessionFile,
        state.leafId ?? null,
        state.promptPlaced === undefined ? null : Number(state.promptPlaced),
      );
    });
  }

  /** Does nothing if the id is queued already. */
  enqueue(input: QueuedInput): void {
    const insert = "INSERT OR IGNORE INTO queued_input (id, value) VALUES (?, ?)";
    this.#onDisk(() => this.#run(insert, input.id, JSON.stringify(input)));
  }

  cancelQueuedInput(id: string): void {
    this.#run("DELETE FROM queued_input WHERE id = ?", id);
  }

  queuedInputs(): QueuedInput[] {
    return this.#all("SELECT value FROM queued_input ORDER BY n").map((row) => JSON.parse(String(row.value)));
  }

  savedMessages(): UiReceipt[] {
    return this.#all("SELECT entry_id, message FROM receipt ORDER BY n").map((row) => ({
      entryId: String(row.entry_id),
      message: JSON.parse(String(row.message)),
    }));
  }

  placedPrompts(): PlacedPrompt[] {
    return this.#all("SELECT entry_id, uuid FROM placed_prompt").map((row) => ({
      entryId: String(row.entry_id),
      uuid: String(row.uuid),
    }));
  }

  /**
   * Executes the pending run, or first admits `input`. Resolves when the run has completed or was aborted. Rejects at
   * once when the record is closed meanwhile; the run then stays pending.
   */
  async run(input: AdmittedRun | undefined, execute: RunExecutor): Promise<void> {
    if (input) this.admit(input);
    const run = this.pending();
    if (!run) throw new Error("这项工作没有可以恢复的任务。");
    const abort = new AbortController();
    const settled = Promise.withResolvers<void>();
    this.#current = { abort, settled: settled.promise };
    const work = this.#execute(run, execute, abort.signal).finally(settled.resolve);
    await Promise.race([work, this.#closed.promise]);
  }

  /**
   * Carries out one tool call. If it was finished before, it returns the stored result; if it was cut off, it runs
   * again only if that is safe. `ledgerId` is the id of the session entry with the call, a colon, and the call's id.
   */
  tool(
    ledgerId: string,
    name: string,
    args: unknown,
    replaySafe: boolean,
    execute: (signal: AbortSignal) => Promise<unknown>,
  ): Promise<unknown> {
    const run = this.#current;
    if (!run) return Promise.reject(new Error("Pi tool is outside its durable run"));
    const active = this.#calls.get(ledgerId);
    if (active) return active.result;
    const abort = new AbortController();
    const signal = AbortSignal.any([abort.signal, run.abort.signal]);
    const result = this.#callTool(ledgerId, name, args, replaySafe, execute, signal);
    this.#calls.set(ledgerId, { abort, result });
    const forget = () => void this.#calls.delete(ledgerId);
    result.then(forget, forget);
    return result;
  }

  /** Marks a call as ended that an earlier process had started, and that a hook has refused now. */
  async cancelBlockedTool(ledgerId: string): Promise<void> {
    const call = this.#calls.get(ledgerId);
    call?.abort.abort();
    await call?.result.catch(() => {});
    this.#run("UPDATE tool_call SET status = 'aborted' WHERE ledger_id = ? AND status = 'started'", ledgerId);
  }

  /** Ends the pending run for good, and waits until its work has stopped. */
  async abort(): Promise<void> {
    this.#settle("aborted");
    this.#current?.abort.abort();
    await this.#current?.settled;
  }

  /** Closes the record. A pending run stays pending, and its unfinished calls stay marked as started. */
  close(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#closed.reject(new Error(CLOSED_MESSAGE));
    this.#current?.abort.abort();
    this.#statements.clear();
    this.#database.close();
  }

  async #execute(run: StoredRun, execute: RunExecutor, signal: AbortSignal): Promise<void> {
    try {
      await execute(run, signal);
      this.#settle("completed");
    } catch (error) {
      this.#settle("failed", errorMessage(error));
      if (!signal.aborted) throw error;
    } finally {
      this.#current = undefined;
    }
  }

  /** An aborted run has its status already, and after the record was closed its run stays pending. */
  #settle(status: RunStatus, error: string | null = null): void {
    if (!this.#isOpen) return;
    this.#onDisk(() => this.#run("UPDATE run SET status = ?, error = ? WHERE status = 'pending'", status, error));
  }

  async #callTool(
    ledgerId: string,
    name: string,
    args: unknown,
    replaySafe: boolean,
    execute: (signal: AbortSignal) => Promise<unknown>,
    signal: AbortSignal,
  ): Promise<unknown> {
    const cancelled = haltedTool(name, "cancelled");
    const stored = this.#get("SELECT status, receipt FROM tool_call WHERE ledger_id = ?", ledgerId);
    if (stored?.receipt) return readReceipt(JSON.parse(String(stored.receipt)));
    if (stored?.status === "aborted") throw new Error(cancelled);
    if (stored?.status === "started" && !replaySafe) {
      const error = haltedTool(name, "interrupted");
      this.#storeCall(ledgerId, "failed", { ok: false, error });
      throw new Error(error);
    }

    // Written to disk before the tool runs, so that after a crash it is known that it may have run.
    if (!stored) {
      const parent = ledgerId.includes("/") ? ledgerId.slice(0, ledgerId.lastIndexOf("/")) : null;
      const input = JSON.stringify(normalizePiToolResultDetails(args));
      const insert = "INSERT INTO tool_call (ledger_id, parent, name, args, status) VALUES (?, ?, ?, ?, 'started')";
      const store = () => this.#run(insert, ledgerId, parent, name, input);
      if (replaySafe) store();
      else this.#onDisk(store);
    }
    let receipt: ToolReceipt;
    try {
      receipt = { ok: true, result: toStoredResult(await execute(signal)) };
    } catch (error) {
      if (!this.#isOpen) throw error;
      if (signal.aborted) {
        this.#storeCall(ledgerId, "aborted");
        const printed = printedBeforeStop(errorMessage(error));
        throw new Error(printed ? `${cancelled}\n${printed}` : cancelled, { cause: error });
      }
      receipt = { ok: false, error: errorMessage(error) };
    }
    if (!this.#isOpen) throw new Error(CLOSED_MESSAGE);
    this.#storeCall(ledgerId, "completed", receipt);
    return readReceipt(receipt);
  }

  #storeCall(ledgerId: string, status: CallStatus, receipt?: ToolReceipt): void {
    const text = receipt ? JSON.stringify(receipt) : null;
    this.#run("UPDATE tool_call SET status = ?, receipt = ? WHERE ledger_id = ?", status, text, ledgerId);
  }

  #status(): RunStatus | null {
    return (this.#get("SELECT status FROM run")?.status as RunStatus | undefined) ?? null;
  }

  #stored(status: RunStatus): StoredRun | undefined {
    const row = this.#get("SELECT * FROM run");
    if (row?.status !== status) return undefined;
    return {
      ...(JSON.parse(String(row.input)) as AdmittedRun),
      promptPlaced: Boolean(row.prompt_placed),
      ...(row.session_id && { sessionId: String(row.session_id) }),
      ...(row.session_file && { sessionFile: String(row.session_file) }),
      ...(row.leaf_id && { leafId: String(row.leaf_id) }),
    };
  }

  #statement(sql: string): StatementSync {
    if (!this.#isOpen) throw new Error(CLOSED_MESSAGE);
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#database.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  #get(sql: string, ...values: SQLInputValue[]) {
    return this.#statement(sql).get(...values);
  }

  #all(sql: string, ...values: SQLInputValue[]) {
    return this.#statement(sql).all(...values);
  }

  #run(sql: string, ...values: SQLInputValue[]): void {
    this.#statement(sql).run(...values);
  }

  /**
   * Makes the change and waits until it is really on the disk, with all changes before it. Other changes survive a
   * crash of this process, but a power cut may lose the last of them.
   */
  #onDisk(change: () => void): void {
    this.#database.exec("PRAGMA synchronous = FULL");
    try {
      change();
    } finally {
      this.#database.exec("PRAGMA synchronous = NORMAL");
    }
  }

  #transaction(change: () => void): void {
    this.#run("BEGIN IMMEDIATE");
    try {
      change();
      this.#run("COMMIT");
    } catch (error) {
      // On a full disk the database has already rolled back by itself. Another rollback would fail and hide the real
      // error.
      if (this.#database.isTransaction) this.#run("ROLLBACK");
      throw error;
    }
  }
}

/** The folder of a session's record. Ids may come from an imported file, so they must not lead to another place. */
export function recordFolder(piSessionDir: string, sessionId: string): string {
  if (!sessionId || sessionId === "." || sessionId === ".." || /[/\\]/.test(sessionId)) {
    throw new Error(`Invalid session id: ${JSON.stringify(sessionId)}`);
  }
  return join(piSessionDir, "durable", sessionId);
}

/** Removes members without a value, because the agent loop treats an absent member differently from null. */
function toStoredResult(result: unknown): unknown {
  if (typeof result !== "object" || result === null || Array.isArray(result))
    return normalizePiToolResultDetails(result);
  const present = Object.entries(result).filter(([, value]) => value !== undefined);
  return normalizePiToolResultDetails(Object.fromEntries(present));
}

function readReceipt(receipt: ToolReceipt): unknown {
  if (receipt.ok) return receipt.result;
  throw new Error(receipt.error);
}
