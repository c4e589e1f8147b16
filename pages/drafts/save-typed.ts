// Saves text to a place that an agent or another program may have changed in the meantime. Nothing is overwritten
// without asking.
import { type Merge, mergeWhole } from "../rules/draft-meeting.ts";
import { askWhichVersion } from "../ui/ask-which-version.ts";

export interface TypedSave<Value> {
  /** Identifies the question to the person. Two questions with the same id are shown as one. */
  id: string;
  /** The name of what is being saved, as the person knows it. */
  name: string;
  /** The stored value when the draft was started. Undefined if there was none. */
  read?: Value;
  typed: Value;
  /**
   * If `expected` is given and differs from the stored value, this must write nothing and return false. Without
   * `expected`, it replaces any value. Returns true or, if it differs from `typed`, what is stored now.
   */
  write(typed: Value, expected: Value | undefined): Promise<Value | boolean>;
  /** Returns the stored value, or undefined if it was deleted. */
  load(): Promise<Value | undefined>;
  isSame?: (a: Value, b: Value) => boolean;
  /** By default, the person is asked if both sides have changed the value. */
  merge?: Merge<Value>;
  /** Called if the person wants to keep the typed text. It replaces `stored`. */
  keepMine(stored: Value | undefined): void;
  takeTheirs(stored: Value | undefined): void;
  ask?: typeof askWhichVersion;
}

/** An agent may change the value several times a second. */
const MOST_ATTEMPTS = 5;

/**
 * Returns the stored value after saving, on which further changes are based. Returns undefined if the person has to
 * choose first.
 */
export async function saveTyped<Value>(save: TypedSave<Value>): Promise<Value | undefined> {
  const { id, name, read, typed, isSame = Object.is, merge = mergeWhole(isSame) } = save;
  if (read === undefined || !isSame(read, typed)) {
    const written = await save.write(typed, read);
    if (written !== false) return written === true ? typed : written;
  }
  for (let attempt = 1; ; attempt++) {
    const stored = await save.load();
    const merged = stored !== undefined && read !== undefined ? merge({ read, now: stored, typed }) : undefined;
    if (stored === undefined || merged === undefined) {
      const { ask = askWhichVersion } = save;
      ask({
        id,
        name,
        isGone: stored === undefined,
        keepMine: () => save.keepMine(stored),
        takeTheirs: () => save.takeTheirs(stored),
      });
      return undefined;
    }
    if (isSame(merged, stored)) return stored;
    const written = await save.write(merged, stored);
    if (written !== false) return written === true ? merged : written;
    if (attempt === MOST_ATTEMPTS) throw new Error("这里的内容正在变化，请稍后再保存");
  }
}
