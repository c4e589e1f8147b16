// The question that stands until a person has chosen between what they typed and what was stored meanwhile.
import { toast } from "sonner";

export interface VersionChoice {
  /** A second question about the same thing takes the place of the first. */
  id: string;
  /** What both versions are of, as the person knows it. */
  name: string;
  /** Nothing is stored any more. */
  isGone?: boolean;
  keepMine(): void;
  takeTheirs(): void;
}

export function askWhichVersion({ id, name, isGone, keepMine, takeTheirs }: VersionChoice): void {
  const [event, mine, theirs] = isGone
    ? ["被移走或删除了", "存回原处", "不再保存"]
    : ["被其他程序改过", "保存我的", "用文件里的"];
  toast.warning(`“${name}”${event}，你的修改还没有保存`, {
    id,
    duration: Number.POSITIVE_INFINITY,
    action: { label: mine, onClick: keepMine },
    cancel: { label: theirs, onClick: takeTheirs },
  });
}
