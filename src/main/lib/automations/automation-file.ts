// The file "automations.json". The list is kept in memory for reading. For each change it is read again, so that a
// change that fails leaves nothing behind.
import { AUTOMATION_DEFAULT_PERMISSION_MODE } from "@velmora/shared/config/automation-defaults.ts";
import type { Automation } from "@velmora/shared/types/automation.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import * as z from "zod";
import { getAutomationsPath } from "../storage/config-paths.ts";
import { defineRecordList } from "../storage/record-list.ts";
import { readJsonFileForUpdate, readJsonFileOrFail, writeJsonFileAtomic } from "../storage/safe-file.ts";

const VERSION = 2;

interface AutomationIndex {
  version: number;
  automations: Automation[];
}

export class AutomationFile {
  readonly #onChanged: () => void;
  #known: { path: string; automations: readonly Automation[] } | undefined;

  constructor(onChanged: () => void) {
    this.#onChanged = onChanged;
  }

  /** Empty if the file can't be read; the next call tries again. The records are shared and must not be changed. */
  read(): readonly Automation[] {
    const path = getAutomationsPath();
    if (this.#known?.path === path) return this.#known.automations;
    let index: AutomationIndex;
    try {
      index = readJsonFileOrFail(path, READING) ?? newIndex([]);
    } catch (error) {
      console.warn("[定时任务] 读取索引文件失败:", error);
      return [];
    }
    if (index.version > VERSION) {
      console.warn(
        `[定时任务] 索引文件版本 ${index.version} 高于当前构建（${VERSION}），将以原数据加载，可能存在不识别的字段；请尽量升级到最新版本。`,
      );
    }
    if (migrateLegacyFields(index)) this.#keepMigration();
    this.#known = { path, automations: index.automations };
    return index.automations;
  }

  /** `edit` changes the list directly. If it throws, nothing is written. */
  change<Result>(edit: (automations: Automation[]) => Result): Result {
    const path = getAutomationsPath();
    const index = this.#attempt(() => readJsonFileForUpdate(path, READING)) ?? newIndex([]);
    migrateLegacyFields(index);
    const result = edit(index.automations);
    this.#attempt(() => writeJsonFileAtomic(path, index));
    this.#known = { path, automations: index.automations };
    this.#onChanged();
    return result;
  }

  #keepMigration(): void {
    try {
      this.change(() => {});
      console.log(
        "[定时任务] 索引已迁移至最新版本（sessionMode: new → daily，permissionMode: auto → bypassPermissions）",
      );
    } catch {
      // The failure is logged. The next change tries the migration again.
    }
  }

  #attempt<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (cause) {
      this.#known = undefined;
      console.error("[定时任务] 写入索引文件失败:", cause);
      throw new Error("写入定时任务索引失败", { cause });
    }
  }
}

const newIndex = (automations: Automation[]): AutomationIndex => ({ version: VERSION, automations });

/** The fields that each task must have. */
const LIST = defineRecordList<Automation>(
  "automations",
  z.looseObject({
    id: z.string(),
    name: z.string(),
    prompt: z.string(),
    scheduleType: z.string(),
    runHistory: z.array(z.unknown()).optional(),
  }),
);
/** A damaged task is left out, and the others are still read. */
const READING = { accepts: isIndex, rebuild: LIST.rebuildWith(newIndex) };

function isIndex(value: unknown): boolean {
  if (isRecord(value) && typeof value.version !== "number") {
    console.warn("[定时任务] 索引文件缺少有效 version 字段，将忽略其内容");
    return false;
  }
  return LIST.accepts(value);
}

/** Returns whether anything was changed. A file of a newer version isn't changed. */
function migrateLegacyFields(index: AutomationIndex): boolean {
  if (index.version > VERSION) return false;
  let changed = index.version < VERSION;
  index.version = VERSION;
  for (const automation of index.automations) {
    automation.runHistory ??= [];
    if ((automation.sessionMode as string) === "new") {
      automation.sessionMode = "daily";
      changed = true;
    }
    if (automation.permissionMode !== undefined && automation.permissionMode !== AUTOMATION_DEFAULT_PERMISSION_MODE) {
      automation.permissionMode = AUTOMATION_DEFAULT_PERMISSION_MODE;
      changed = true;
    }
  }
  return changed;
}
