// What the agent remembers for each account, with earlier versions of each entry. The cloud also learns from
// conversations, while this service only stores what it is told.
import { randomUUID } from "node:crypto";
import type { MemoryTopic, PersonalMemorySource, PersonalMemoryState } from "@velmora/shared/types/personal.ts";
import {
  MEMORY_LIMITS,
  type MemoryEvidence,
  type MemoryVersion,
  memoryContentSchema,
  memoryEvidenceSchema,
  memoryTopicSchema,
} from "@velmora/shared/types/personal-memory.ts";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import * as z from "zod";
import type { Accounts } from "../accounts/accounts.ts";
import type { Database } from "../database.ts";
import { type Routes, readBody, ServiceError } from "../http.ts";

const BASE_PATH = "/api/model-cloud/personal-memory";

const revisionSchema = z.object({ revision: z.int().min(0) });
const settingsSchema = revisionSchema.extend({ enabled: z.boolean().optional(), automatic: z.boolean().optional() });
const entrySchema = revisionSchema.extend({
  id: z.string().optional(),
  content: memoryContentSchema,
  topic: memoryTopicSchema,
  source: memoryEvidenceSchema,
});

/** The reason for a new version, by the source of its text. */
const REASONS: Record<MemoryEvidence["kind"], string> = {
  explicit: "按你的要求更新",
  manual: "手动修改",
  automatic: "自动学习时更新",
};

interface MemoryRow {
  id: string;
  topic: MemoryTopic;
  content: string;
  /** JSON text. */
  sources: string;
  updated_at: number;
  /** The revision of the account's memory when this entry was last changed. */
  revision: number;
}

export function createMemoryRoutes(db: Database, signedIn: Accounts["signedIn"]): Routes {
  return {
    [`GET ${BASE_PATH}`]: (call) => readState(db, signedIn(call).accountId),

    [`POST ${BASE_PATH}/settings`]: async (call) => {
      const { accountId } = signedIn(call);
      const { enabled, automatic } = await readBody(call, settingsSchema);
      if (automatic) throw new ServiceError(409, "本机服务不提供自动学习；请直接告诉Velmora要记住什么");
      return change(db, accountId, () => {
        if (enabled === undefined) return;
        db.run("UPDATE memory_states SET enabled = ? WHERE account_id = ?", Number(enabled), accountId);
      });
    },

    [`POST ${BASE_PATH}/entries`]: async (call) =>
      writeMemory(db, signedIn(call).accountId, await readBody(call, entrySchema)),

    [`POST ${BASE_PATH}/entries/:id/delete`]: async (call) => {
      const { accountId } = signedIn(call);
      const { revision } = await readBody(call, revisionSchema);
      const entry = findEntry(db, accountId, call.params.id!, revision);
      return change(db, accountId, () => {
        db.run("DELETE FROM memories WHERE id = ?", entry.id);
        forgetWords(db, accountId, entry);
      });
    },

    [`GET ${BASE_PATH}/entries/:id/history`]: (call) => {
      const { id } = findEntry(db, signedIn(call).accountId, call.params.id!);
      return db.rows<MemoryVersion>(
        "SELECT at, reason, content FROM memory_versions WHERE memory_id = ? ORDER BY rowid DESC",
        id,
      );
    },
  };
}

/** Adds an entry, or changes the one with this id. If the topic already contains the text, only the source is added. */
export function writeMemory(db: Database, accountId: number, input: z.output<typeof entrySchema>): PersonalMemoryState {
  const { id, topic, content, source } = input;
  if (redactSecrets(content) !== content) throw new ServiceError(422, "凭据不能保存为记忆");
  const sameText = "SELECT * FROM memories WHERE account_id = ? AND topic = ? AND content = ?";
  const old =
    id === undefined
      ? db.row<MemoryRow>(sameText, accountId, topic, content)
      : findEntry(db, accountId, id, input.revision);

  const at = Date.now();
  // Removes secrets, since the person's message may contain more than what should be remembered.
  const quote = redactSecrets(source.quote).slice(0, MEMORY_LIMITS.quote);
  const sources: PersonalMemorySource[] = [...JSON.parse(old?.sources ?? "[]"), { ...source, quote, at }];
  return change(db, accountId, (revision) => {
    if (old && old.content !== content) {
      const version = [old.id, at, REASONS[source.kind], old.content];
      db.run("INSERT INTO memory_versions (memory_id, at, reason, content) VALUES (?, ?, ?, ?)", ...version);
    }
    db.run(
      `INSERT INTO memories (id, account_id, topic, content, sources, updated_at, revision) VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET topic = excluded.topic, content = excluded.content, sources = excluded.sources,
         updated_at = excluded.updated_at, revision = excluded.revision`,
      old?.id ?? randomUUID(),
      accountId,
      topic,
      content,
      JSON.stringify(sources.slice(-MEMORY_LIMITS.sources)),
      at,
      revision,
    );
  });
}

/** What is forgotten must not stay as the source of something else that the person has said in the same message. */
function forgetWords(db: Database, accountId: number, gone: MemoryRow): void {
  const sourcesOf = ({ sources }: MemoryRow): PersonalMemorySource[] => JSON.parse(sources);
  const messages = new Set(sourcesOf(gone).flatMap(({ messageId }) => messageId || []));
  for (const entry of db.rows<MemoryRow>("SELECT * FROM memories WHERE account_id = ?", accountId)) {
    const sources = sourcesOf(entry);
    if (!sources.some(({ messageId }) => messages.has(messageId))) continue;
    const kept = sources.map((source) => (messages.has(source.messageId) ? { ...source, quote: "" } : source));
    db.run("UPDATE memories SET sources = ? WHERE id = ?", JSON.stringify(kept), entry.id);
  }
}

/** Fails with 404 if the account has no such entry, and with 409 if it has changed since the revision `seen`. */
function findEntry(db: Database, accountId: number, id: string, seen = Infinity): MemoryRow {
  const entry = db.row<MemoryRow>("SELECT * FROM memories WHERE id = ? AND account_id = ?", id, accountId);
  if (!entry) throw new ServiceError(404, "没有这条记忆，请刷新后重试");
  if (entry.revision > seen) throw new ServiceError(409, "这条记忆已有变化，请刷新后重试");
  return entry;
}

/** Runs `work` in a transaction, with the next revision. */
function change(db: Database, accountId: number, work: (revision: number) => unknown): PersonalMemoryState {
  db.change(() => {
    const next = db.row<{ revision: number }>(
      `INSERT INTO memory_states (account_id, revision) VALUES (?, 1)
       ON CONFLICT (account_id) DO UPDATE SET revision = revision + 1 RETURNING revision`,
      accountId,
    );
    work(next!.revision);
  });
  return readState(db, accountId);
}

function readState(db: Database, accountId: number): PersonalMemoryState {
  const { enabled = 1, revision = 0 } =
    db.row<{ enabled: number; revision: number }>("SELECT * FROM memory_states WHERE account_id = ?", accountId) ?? {};
  const entries = db
    .rows<MemoryRow>("SELECT * FROM memories WHERE account_id = ? ORDER BY rowid", accountId)
    .map(({ id, topic, content, updated_at, sources }) => ({
      id,
      topic,
      content,
      updatedAt: updated_at,
      sources: JSON.parse(sources),
    }));
  return { enabled: enabled === 1, automatic: false, revision, entries };
}
