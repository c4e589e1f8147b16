// Why a write has failed, in words on which a person can act.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { FULL_DISK_TEXT, tellsOfFullDisk } from "@velmora/shared/utils/errors/full-disk.ts";

const NOT_ALLOWED = "数据文件夹不能写入，请检查它的权限";

const REASONS: Record<string, string> = {
  ENOSPC: FULL_DISK_TEXT,
  EDQUOT: FULL_DISK_TEXT,
  EFBIG: FULL_DISK_TEXT,
  EACCES: NOT_ALLOWED,
  EROFS: NOT_ALLOWED,
};

/** Looks through the error's causes. Where they tell nothing of the kind, its own words. */
export function explainWriteFailure(error: unknown): string {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const reason = REASONS[(cause as NodeJS.ErrnoException).code ?? ""];
    if (reason) return reason;
    if (tellsOfFullDisk(cause.message)) return FULL_DISK_TEXT;
  }
  return errorMessage(error);
}

/** For writes outside the data folder, of which only this much can be said. */
export function explainLackOfRoom(error: unknown): string | undefined {
  return explainWriteFailure(error) === FULL_DISK_TEXT ? FULL_DISK_TEXT : undefined;
}
