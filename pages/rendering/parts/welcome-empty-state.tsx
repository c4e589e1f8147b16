import { MessagesSquare } from "lucide-react";
import { classNames } from "../../ui/class-names.ts";

/** Stands in a conversation that has no message yet. */
export function WelcomeEmptyState({ className }: { className?: string }) {
  return (
    <div
      className={classNames(
        "mx-auto flex min-h-[60vh] max-w-md flex-col items-center justify-center gap-3 px-6 text-center",
        className,
      )}
    >
      <p className="text-ink-soft text-xs">你的个人智能体</p>
      <h2 className="font-semibold text-2xl text-ink">你想让Velmora做什么？</h2>
      <p className="text-ink-soft text-sm leading-6">直接提问或交代一件事。需要时再添加文件、选择文件夹。</p>
      <p className="mt-2 flex items-center gap-2 text-ink-soft text-xs">
        <MessagesSquare aria-hidden className="size-3.5" />
        在同一段对话里查看结果，继续修改
      </p>
    </div>
  );
}
