// The header of the editor: the name of the task, and whether it is saved.
import { Check, Pencil, TriangleAlert } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useRef, useState } from "react";
import { toast } from "sonner";
import type { SaveStatus } from "../drafts/auto-save.ts";
import { classNames } from "../ui/class-names.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { TextField } from "../ui/text-field.tsx";
import type { TaskForm } from "./task-form.ts";

export function TaskName({ form, storedName }: { form: TaskForm; storedName: string | undefined }) {
  /**
   * The name to restore on Escape. Changes are saved while typing, so the stored name is remembered when the field gets
   * the focus.
   */
  const [nameBefore, setNameBefore] = useState<string>();
  const field = useRef<HTMLInputElement>(null);
  const { id, name } = form.draft;
  if (nameBefore === undefined) {
    return (
      <div className="flex min-w-0 flex-1 items-center gap-1">
        <h1 className="truncate font-semibold text-base">{name.trim() || (id ? "未命名任务" : "新建定时任务")}</h1>
        <IconButton label="重命名任务" icon={Pencil} onClick={() => setNameBefore(storedName ?? form.openedName)} />
      </div>
    );
  }
  const end = (finalName: string) => {
    setNameBefore(undefined);
    form.change({ name: finalName });
  };
  const commit = () => {
    const trimmed = form.draft.name.trim();
    if (!trimmed) {
      toast.error("任务名称不能为空");
      return void requestAnimationFrame(() => field.current?.focus());
    }
    end(trimmed);
    void form.save();
  };
  const onKeyDown = ({ key, nativeEvent }: KeyboardEvent) => {
    if (nativeEvent.isComposing) return;
    if (key === "Enter") commit();
    if (key === "Escape") end(nameBefore);
  };
  return (
    <div className="flex min-w-0 flex-1 items-center gap-1">
      <TextField
        ref={field}
        autoFocus
        aria-label="任务名称"
        placeholder="未命名任务"
        maxLength={100}
        value={name}
        className="h-8 max-w-80"
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => form.change({ name: target.value })}
        onKeyDown={onKeyDown}
        onBlur={commit}
      />
      <IconButton label="确认名称" icon={Check} onMouseDown={(event) => event.preventDefault()} onClick={commit} />
    </div>
  );
}

const BADGES: Record<SaveStatus, [mark: ReactNode, text: string] | undefined> = {
  idle: undefined,
  dirty: [<i key="mark" className="size-1.5 rounded-full bg-waiting" />, "未保存"],
  saving: [<Spinner key="mark" className="size-3" />, "保存中…"],
  saved: [<Check key="mark" className="size-3.5 text-done" />, "已保存 · 刚刚"],
  settled: [<Check key="mark" className="size-3.5 opacity-50" />, "已保存"],
  error: [<TriangleAlert key="mark" className="size-3.5" />, "保存失败"],
};

/** `isEmptied` is true for a stored task whose text was deleted in the form. It keeps that text, and all else is saved. */
export function AutosaveStatusBadge({ status, isEmptied }: { status: SaveStatus; isEmptied: boolean }) {
  const tone = status === "error" || isEmptied ? "text-danger" : "text-ink-soft";
  return (
    <span role="status" className={classNames("flex shrink-0 items-center gap-1.5 text-xs", tone)}>
      {isEmptied && !["saving", "error"].includes(status) ? "描述是空的，没有保存" : BADGES[status]}
    </span>
  );
}
