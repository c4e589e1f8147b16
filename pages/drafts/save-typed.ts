// Saves what a person has typed to a place where an agent or another program may have written meanwhile. Neither side is lost
// without a question.
import { meetStored } from "../rules/draft-meeting.ts";
import { askWhichVersion } from "../ui/ask-which-version.ts";

export interface TypedSave<Value> {
  /** For the question: two about the same thing are one. */
  id: string;
  /** What is written here, as the person knows it. */
  name: string;
  /** What was stored when the draft began, as far as there was anything. */
  read?: Value;
  typed: Value;
  /** Writes nothing, and says false, unless `expected` is still what is stored. Without it, whatever is there is replaced. */
  write(typed: Value, expected: Value | undefined): Promise<boolean>;
  /** What is stored now. Nothing once it is gone. */
  load(): Promise<Value | undefined>;
  isSame?: (a: Value, b: Value) => boolean;
  /** The person wants the typed text, and `stored` is what it is to replace. */
  keepMine(stored: Value | undefined): void;
  takeTheirs(stored: Value | undefined): void;
}

/** Gives what is stored now, for the draft to go on from; or nothing as long as the person has to choose. */
export async function saveTyped<Value>(save: TypedSave<Value>): Promise<Value | undefined> {
  const { id, name, read, typed, isSame = Object.is } = save;
  const isTyped = read === undefined || !isSame(read, typed);
  if (isTyped && (await save.write(typed, read))) return typed;
  const stored = await save.load();
  if (stored !== undefined) {
    const outcome = read === undefined ? "ask" : meetStored({ read, now: stored, typed }, isSame);
    if (outcome === "write") {
      if (await save.write(typed, stored)) return typed;
      throw new Error("这里的内容正在变化，请稍后再保存");
    }
    if (outcome !== "ask") return stored;
  }
  askWhichVersion({
    id,
    name,
    isGone: stored === undefined,
    keepMine: () => save.keepMine(stored),
    takeTheirs: () => save.takeTheirs(stored),
  });
  return undefined;
}
