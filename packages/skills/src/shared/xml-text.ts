/** Copied text may hold control characters. XML can't, and Office calls a file damaged that has one. */
export function dropForbidden(text: string): string {
  return text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, "");
}
