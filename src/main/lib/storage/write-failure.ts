// Why a write has failed, in words on which a person can act.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";

const NO_ROOM = "磁盘空间不足，请先腾出一些空间";
const NOT_ALLOWED = "数据文件夹不能写入，请检查它的权限";

const REASONS: Record<string, string> = {
  ENOSPC: NO_ROOM,
  EDQUOT: NO_ROOM,
  EFBIG: NO_ROOM,
  EACCES: NOT_ALLOWED,
  EROFS: NOT_ALLOWED,
};

/** An error of a database, or one that has come from another process, has no code of the system. */
const FULL = /^(?:ENOSPC:|database or disk is full$)/;

/** Looks through the error's causes. Where they tell nothing of the kind, its own words. */
export function explainWriteFailure(error: unknown): string {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const reason = REASONS[(cause as NodeJS.ErrnoException).code ?? ""];
    if (reason) return reason;
    if (FULL.test(cause.message)) return NO_ROOM;
  }
  return errorMessage(error);
}

/** For writes outside the data folder, of which only this much can be said. */
export function explainLackOfRoom(error: unknown): string | undefined {
  return explainWriteFailure(error) === NO_ROOM ? NO_ROOM : undefined;
}
