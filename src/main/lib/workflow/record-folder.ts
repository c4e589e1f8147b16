// A folder with one private JSON record per id, used for drafts, saved workflows and runs.
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { dirname, join, sep } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { readJsonFileOrFail, writeJsonFileAtomic } from "../storage/safe-file.ts";

const ID_FORM = /^[0-9a-f-]{36}$/;
const PRIVATE = 0o600;

export const DRAFTS_FOLDER = "workflows/drafts";

export const isWorkflowId = (id: unknown): id is string => typeof id === "string" && ID_FORM.test(id);

interface FolderRules<Stored> {
  /** Its path inside the agent data folder. */
  folder: string;
  /** The end of a file's path, after the id. */
  suffix: ".json" | "/run.json";
  accepts(value: unknown): boolean;
  /** The conversation that a record belongs to, which never changes. */
  ownerOf?(record: Stored): string;
  invalidId: string;
  missing: string;
}

export class RecordFolder<Stored extends { id: string }> {
  readonly #rules: FolderRules<Stored>;
  /** The conversation of each record, by path, so that the records of other conversations aren't read at every call. */
  readonly #owners = new Map<string, string>();
  readonly #reported = new Set<string>();

  constructor(rules: FolderRules<Stored>) {
    this.#rules = rules;
  }

  pathOf(id: string): string {
    const { folder, suffix, invalidId } = this.#rules;
    if (!isWorkflowId(id)) throw new Error(invalidId);
    return join(getAgentDataDir(), folder, id + suffix);
  }

  has(id: string): boolean {
    return existsSync(this.pathOf(id));
  }

  /** Undefined if there is no such record. Throws if it is damaged, so that it isn't overwritten. */
  find(id: string): Stored | undefined {
    const accepts = (value: unknown) => this.#rules.accepts(value) && (value as Stored).id === id;
    return readJsonFileOrFail<Stored>(this.pathOf(id), { mode: PRIVATE, accepts }) ?? undefined;
  }

  read(id: string): Stored {
    const record = this.find(id);
    if (!record) throw new Error(this.#rules.missing);
    return record;
  }

  write(record: Stored): void {
    const path = this.pathOf(record.id);
    mkdirSync(dirname(path), { recursive: true });
    writeJsonFileAtomic(path, record, { mode: PRIVATE });
  }

  /** Removes the file and its backups, from which it would be restored. */
  remove(id: string): void {
    const path = this.pathOf(id);
    if (!existsSync(path)) throw new Error(this.#rules.missing);
    for (const file of [`${path}.bak`, `${path}.tmp`, path]) rmSync(file, { force: true });
  }

  /** The records of one conversation, or all. Those that can't be read are left out. */
  list(owner?: string): Stored[] {
    const { suffix, ownerOf } = this.#rules;
    const folder = join(getAgentDataDir(), this.#rules.folder);
    const entrySuffix = suffix === ".json" ? suffix : "";
    const records: Stored[] = [];
    for (const entry of existsSync(folder) ? readdirSync(folder) : []) {
      const path = folder + sep + entry;
      if (owner !== undefined && (this.#owners.get(path) ?? owner) !== owner) continue;
      const id = entry.slice(0, entry.length - entrySuffix.length);
      const record = entry.endsWith(entrySuffix) && isWorkflowId(id) && this.#readOrReport(id, path);
      if (!record) continue;
      if (ownerOf) this.#owners.set(path, ownerOf(record));
      if (owner === undefined || ownerOf?.(record) === owner) records.push(record);
    }
    return records;
  }

  /** The conversation of a record. Undefined if it can't be read. */
  ownerOf(id: string): string | undefined {
    const record = isWorkflowId(id) && this.#readOrReport(id, this.pathOf(id));
    return record ? this.#rules.ownerOf?.(record) : undefined;
  }

  #readOrReport(id: string, path: string): Stored | undefined {
    try {
      return this.read(id);
    } catch (error) {
      if (!this.#reported.has(path)) console.error(`[Workflow] 已跳过无法读取的记录: ${path}`, error);
      this.#reported.add(path);
      return undefined;
    }
  }
}
