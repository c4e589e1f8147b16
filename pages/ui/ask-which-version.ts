// The question of which version to keep, if a text was also changed elsewhere. It is shown until the person has chosen.
import { toast } from "sonner";

export interface VersionChoice {
  /** A new question with the same id replaces the previous one. */
  id: string;
  /** The name of the edited text, as the person knows it. */
  name: string;
  /** Whether the stored version was deleted. */
  isGone?: boolean;
  keepMine(): void;
  takeTheirs(): void;
}

export function askWhichVersion({ id, name, isGone, keepMine, takeTheirs }: VersionChoice): void {
  const [event, mine, theirs] = isGone
    ? ["被移走或删除了", "存回原处", "不再保存"]
    : ["在别处改过了", "保存我的", "用别处的"];
  toast.warning(`“${name}”${event}，你的修改还没有保存`, {
    id,
    duration: Number.POSITIVE_INFINITY,
    action: { label: mine, onClick: keepMine },
    cancel: { label: theirs, onClick: takeTheirs },
  });
}

/** Called if the answer isn't needed any more. */
export const withdrawQuestion = (id: string) => void toast.dismiss(id);
