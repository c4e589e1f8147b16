// A Feishu chat, with the workspace and the session that receive its messages.
import type { FeishuChatBinding, UpdateFeishuBindingInput } from "@velmora/shared/types/chat-bridges.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { useAtomValue } from "jotai";
import { Archive, ArchiveRestore, Trash2, User, Users } from "lucide-react";
import { memo, type ReactNode, useId, useState } from "react";
import { agentSessionsAtom, sessionsByIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { classNames } from "../../ui/class-names.ts";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { Label } from "../../ui/label.tsx";
import { ProjectRootBadge } from "../../ui/project-root-badge.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../ui/select.tsx";
import { bindingLastUsedAt } from "./binding-filter.ts";

interface BindingRowProps {
  binding: FeishuChatBinding;
  onUpdate: (input: UpdateFeishuBindingInput) => void;
  onRemove: (chatId: string) => void;
}

export const FeishuBindingRow = memo(function FeishuBindingRow({ binding, onUpdate, onRemove }: BindingRowProps) {
  const { chatId, workspaceId, sessionId, archived = false } = binding;
  const workspaces = useAtomValue(workspacesAtom);
  const workspace = workspaces.find(({ id }) => id === workspaceId);
  const session = useAtomValue(sessionsByIdAtom).get(sessionId);
  const [isAsking, setAsking] = useState(false);
  const isGroup = binding.chatType === "group";
  const title = isGroup ? binding.groupName || "未识别的群组" : "一对一消息";
  const lastUse = new Date(bindingLastUsedAt(binding)).toLocaleDateString("zh-CN");
  const origin = binding.source === "session-mirror" ? " · 工作同步" : "";

  return (
    <article aria-label={title} className={classNames("flex flex-col gap-2.5 px-4 py-3", archived && "opacity-65")}>
      <div className="flex items-center gap-1">
        {isGroup ? <Users className="size-4 shrink-0 text-running" /> : <User className="size-4 shrink-0 text-done" />}
        <div className="ml-2 min-w-0 flex-1">
          <b className="block truncate font-medium text-sm">{title}</b>
          <p className="text-ink-soft text-xs">{`${isGroup ? "群内消息" : "单独联系"} · 上次使用 ${lastUse}${origin}`}</p>
        </div>
        <IconButton
          label={archived ? "恢复关联" : "收好关联"}
          onClick={() => onUpdate({ chatId, archived: !archived })}
          icon={archived ? ArchiveRestore : Archive}
        />
        <IconButton label="取消关联" icon={Trash2} onClick={() => setAsking(true)} />
      </div>
      <div className="grid grid-cols-2 gap-2">
        <LongSelect
          label="我的项目"
          placeholder="挑选项目"
          value={workspaceId}
          shown={workspace ? <WorkspaceName workspace={workspace} /> : "未识别的项目"}
          onChange={(next) => onUpdate({ chatId, workspaceId: next })}
        >
          <WorkspaceOptions workspaces={workspaces} />
        </LongSelect>
        <LongSelect
          label="工作"
          placeholder="选择工作"
          value={sessionId}
          shown={session?.title ?? sessionId.slice(0, 8)}
          onChange={(next) => onUpdate({ chatId, sessionId: next })}
        >
          <SessionOptions workspaceId={workspaceId} />
        </LongSelect>
      </div>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="取消消息关联"
        description={`要取消「${title}」的消息关联吗？下次在飞书交代工作时会重新关联。`}
        cancelLabel="先不改"
        confirmLabel="确认取消关联"
        onConfirm={() => {
          setAsking(false);
          onRemove(chatId);
        }}
      />
    </article>
  );
});

interface LongSelectProps {
  label: string;
  placeholder: string;
  value: string;
  shown: ReactNode;
  onChange: (value: string) => void;
  /**
   * The options. They are only rendered while the menu is open, because there may be thirty rows, each with all
   * sessions of a workspace.
   */
  children: ReactNode;
}

function LongSelect({ label, placeholder, value, shown, onChange, children }: LongSelectProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <Label htmlFor={id} className="font-normal text-ink-soft text-xs">
        {label}
      </Label>
      <Select value={value} onValueChange={(next) => next && onChange(next)} open={isOpen} onOpenChange={setOpen}>
        <SelectTrigger id={id} className="h-8 text-xs">
          <SelectValue placeholder={placeholder}>{shown}</SelectValue>
        </SelectTrigger>
        <SelectContent className="max-w-sm">{isOpen && children}</SelectContent>
      </Select>
    </div>
  );
}

function WorkspaceName({ workspace: { name, projectRootPath, projectRootStatus } }: { workspace: AgentWorkspace }) {
  return (
    <span className="flex items-center gap-1.5">
      <span className="truncate">{name}</span>
      <ProjectRootBadge projectRootPath={projectRootPath} projectRootStatus={projectRootStatus} />
    </span>
  );
}

function WorkspaceOptions({ workspaces }: { workspaces: readonly AgentWorkspace[] }) {
  return workspaces.map((workspace) => (
    <SelectItem key={workspace.id} value={workspace.id}>
      <WorkspaceName workspace={workspace} />
    </SelectItem>
  ));
}

function SessionOptions({ workspaceId }: { workspaceId: string }) {
  return useAtomValue(agentSessionsAtom)
    .filter((session) => session.workspaceId === workspaceId)
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .map(({ id, title }) => (
      <SelectItem key={id} value={id}>
        {title}
      </SelectItem>
    ));
}
