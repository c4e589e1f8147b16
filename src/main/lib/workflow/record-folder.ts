// A folder with one private JSON record for each id, as drafts, saved workflows and runs are kept.
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { dirname, join, sep } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { readJsonFileOrFail, writeJsonFileAtomic } from "../storage/safe-file.ts";

const ID_FORM = /^[0-9a-f-]{36}$/;
const PRIVATE = 0o600;

export const isWorkflowId = (id: unknown): id is string => typeof id === "string" && ID_FORM.test(id);

interface FolderRules<Stored> {
  /** Below the agent data folder. */
  folder: string;
  /** What follows the id in the path of its file. */
  suffix: ".json" | "/run.json";
  accepts(value: unknown): boolean;
  /** The conversation that a record belongs to, which never changes. */
  ownerOf?(record: Stored): string;
  invalidId: string;
  missing: string;
}

export class RecordFolder<Stored extends { id: string }> {
  readonly #rules: FolderRules<Stored>;
  /** By path. A conversation's list doesn't read the records of the others a second time. */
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

  /** Nothing when it isn't there. A damaged one throws, so that it is not written over. */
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

  /** With its companions, from which it would come back. */
  remove(id: string): void {
    const path = this.pathOf(id);
    if (!existsSync(path)) throw new Error(this.#rules.missing);
    for (const file of [`${path}.bak`, `${path}.tmp`, path]) rmSync(file, { force: true });
  }

  /** Without an owner: all. What can't be read is left out. */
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
