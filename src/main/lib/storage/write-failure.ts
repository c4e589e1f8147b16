// Explains why writing a file has failed, so that people know what to do.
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

/** Also looks at the error's causes. If the reason isn't known, returns the error's own message. */
export function explainWriteFailure(error: unknown): string {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const reason = REASONS[(cause as NodeJS.ErrnoException).code ?? ""];
    if (reason) return reason;
    if (tellsOfFullDisk(cause.message)) return FULL_DISK_TEXT;
  }
  return errorMessage(error);
}

/** For files outside the data folder, where only a lack of space can be explained. */
export function explainLackOfRoom(error: unknown): string | undefined {
  return explainWriteFailure(error) === FULL_DISK_TEXT ? FULL_DISK_TEXT : undefined;
}
