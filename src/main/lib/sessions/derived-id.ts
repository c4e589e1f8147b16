// An id that can be found again: whoever begins a piece of work a second time, after a crash, gets the session that was
// made for it.
import { hash } from "node:crypto";

/** Always the same id for the same text. It looks like a random one. */
export const derivedId = (text: string): string =>
  hash("sha256", text).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, "$1-$2-4$3-a$4-$5");
