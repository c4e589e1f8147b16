/** What a person is told. */
export const FULL_DISK_TEXT = "磁盘空间不足，请先腾出一些空间";

/** By an error's text: that of a database, or one that has come from another process, has no code of the system. */
export function tellsOfFullDisk(message: string): boolean {
  return /^(?:ENOSPC:|database or disk is full$)/.test(message);
}
