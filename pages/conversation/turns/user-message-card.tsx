// What a person said, with the files and quotes that went along, and a way to say it differently.

import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useAtomValue } from "jotai";
import { File, FileImage, Pencil, TextQuote, Workflow } from "lucide-react";
import { type KeyboardEvent, memo, use, useEffect, useState } from "react";
import { AutomationOriginBadge } from "../../automations/automation-origin-badge.tsx";
import { useOpenFilePreview } from "../../files/open-file-preview.ts";
import { isImagePath } from "../../rendering/markdown/file-paths.ts";
import { getDirectoryName } from "../../rendering/parts/attachment-files.ts";
import {
  CopyButton,
  MessageAction,
  MessageActions,
  MessageContent,
  MessageItem,
} from "../../rendering/parts/message-frame.tsx";
import { formatMessageTime } from "../../rendering/parts/message-time.ts";
import { UserMessageContent } from "../../rendering/parts/user-message-content.tsx";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import type { QuotedBlockChip } from "../../rules/selection-quotes.ts";
import { UserAvatar } from "../../settings/account/user-avatar.tsx";
import { cloudUserAtom, userProfileAtom } from "../../state/sessions.ts";
import { Button } from "../../ui/button.tsx";
import { TextArea } from "../../ui/text-field.tsx";
import { returnFocusToComposer } from "../composer/composer-input.ts";
import { useCaretAtEnd } from "../requests/caret-at-end.ts";
import { isWorkBusyAtomFamily, WorkBusyContext } from "../work-busy.ts";
import { AttachedImages } from "./attached-images.tsx";
import { useConversationActions } from "./conversation-actions.ts";
import { IdentityAvatar } from "./identity-avatar.tsx";
import {
  getMessageText,
  hasResultMarker,
  isWorkflowResultText,
  stripWorkflowResultMarker,
} from "./messages/message-text.ts";
import { type AttachedFile, parseUserMessageText, spliceEditedText } from "./messages/user-message-text.ts";

export const UserMessageRow = memo(({ message }: { message: SDKMessage }) => {
  const text = getMessageText(message) ?? "";
  if (!isWorkflowResultText(text)) return <UserMessageCard message={message} />;
  return (
    <p role="note" className="ml-[46px] flex gap-2 text-ink-soft text-sm">
      <Workflow aria-hidden className="mt-0.5 size-4 shrink-0" />
      <span className="select-text whitespace-pre-wrap break-words">{stripWorkflowResultMarker(text)}</span>
    </p>
  );
});

function UserMessageCard({ message }: { message: SDKMessage }) {
  const { userName, avatar } = useAtomValue(userProfileAtom);
  const cloudUser = useAtomValue(cloudUserAtom);
  const { sessionId, resend } = useConversationActions();
  const [isEditing, setIsEditing] = useState(false);
  const raw = getMessageText(message) ?? "";
  const isFromTask = hasResultMarker(raw);
  const { files, quotes, text } = parseUserMessageText(stripWorkflowResultMarker(raw));
  const images = files.filter(({ filename }) => isImagePath(filename));
  const documents = files.filter((file) => !images.includes(file));
  const { uuid, _createdAt: createdAt } = message;
  const canEdit = resend && uuid && !isFromTask && !raw.includes("<workflow_result>");
  return (
    <MessageItem from="user">
      <div className="flex items-center gap-[11px]">
        {cloudUser ? (
          <IdentityAvatar avatar={cloudUser.avatar} displayName={cloudUser.display_name} />
        ) : (
          <UserAvatar avatar={avatar} />
        )}
        <span className="flex min-w-0 flex-col">
          <span className="truncate font-medium text-sm">{cloudUser?.display_name ?? userName}</span>
          {(createdAt !== undefined || isFromTask) && (
            <span className="flex items-center gap-2 text-ink-soft text-xs tabular-nums">
              {createdAt !== undefined && <span className="message-time">{formatMessageTime(createdAt)}</span>}
              {isFromTask && <AutomationOriginBadge />}
            </span>
          )}
        </span>
      </div>
      <MessageContent>
        {quotes.length + documents.length > 0 && (
          <div className="flex flex-wrap gap-2">
            {quotes.map((quote, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the quotes of a message never change
              <MessageQuoteChip key={index} quote={quote} />
            ))}
            {documents.map((file) => (
              <AttachedFileChip key={file.path} file={file} sessionId={sessionId} />
            ))}
          </div>
        )}
        {images.length > 0 && <AttachedImages images={images} sessionId={sessionId} />}
        {isEditing && canEdit ? (
          <MessageEditor
            sessionId={sessionId}
            text={text}
            onClose={() => setIsEditing(false)}
            onSend={(draft) => resend(uuid, spliceEditedText(raw, text, draft))}
          />
        ) : (
          text && <UserMessageContent text={text} />
        )}
      </MessageContent>
      {text && !isEditing && (
        <MessageActions className="pl-[39px]">
          <CopyButton content={text} />
          {canEdit && <EditButton onEdit={() => setIsEditing(true)} />}
        </MessageActions>
      )}
    </MessageItem>
  );
}

const CHIP = "inline-flex h-8 max-w-80 items-center gap-1.5 rounded-md border border-line bg-raised px-2.5 text-xs";

function MessageQuoteChip({ quote: { label, filename } }: { quote: QuotedBlockChip }) {
  return (
    <span className={CHIP} title={label ?? filename}>
      <TextQuote aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
      <span className="truncate">{label ?? filename}</span>
    </span>
  );
}

function AttachedFileChip({ file, sessionId }: { file: AttachedFile; sessionId: string | undefined }) {
  const openFilePreview = useOpenFilePreview();
  const { filename, path } = file;
  const Icon = isImagePath(filename) ? FileImage : File;
  const open = () => {
    const folder = getDirectoryName(path);
    const basePaths = folder ? [folder] : undefined;
    if (sessionId) openFilePreview(sessionId, { filePath: path, previewOnly: true, readOnly: true, basePaths });
  };
  return (
    <button type="button" title={path} disabled={!sessionId} onClick={open} className={`${CHIP} hover:bg-hover`}>
      <Icon aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
      <span className="truncate">{filename}</span>
    </button>
  );
}

/** It alone follows the run, so that no other part of an old message is drawn again when one begins. */
function EditButton({ onEdit }: { onEdit: () => void }) {
  const isBusy = use(WorkBusyContext);
  return (
    <MessageAction
      tooltip={isBusy ? "请先停止当前任务" : "编辑并重新发送"}
      label="编辑并重新发送"
      disabled={isBusy}
      onClick={onEdit}
    >
      <Pencil />
    </MessageAction>
  );
}

interface MessageEditorProps {
  sessionId: string | undefined;
  text: string;
  onClose(): void;
  onSend(draft: string): Promise<void>;
}

function MessageEditor({ sessionId = "", text, onClose, onSend }: MessageEditorProps) {
  const isBusy = useAtomValue(isWorkBusyAtomFamily(sessionId));
  const [draft, setDraft] = useState(text);
  const [isSending, setIsSending] = useState(false);
  const [failure, setFailure] = useState("");
  const field = useCaretAtEnd();
  useEffect(() => () => returnFocusToComposer(), []);
  const send = async () => {
    setIsSending(true);
    setFailure("");
    try {
      await onSend(draft);
      onClose();
    } catch (error) {
      setFailure(getIpcErrorMessage(error, "重新发送失败"));
    } finally {
      setIsSending(false);
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape" && !event.nativeEvent.isComposing && !isSending) onClose();
  };
  return (
    <div className="flex flex-col gap-2">
      <TextArea
        ref={field}
        aria-label="编辑用户消息"
        autoFocus
        value={draft}
        disabled={isSending}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
        className="field-sizing-content max-h-80 reading-text"
      />
      <p className="text-ink-soft text-xs leading-5">
        从这条消息重新执行，后续回复不再作为上下文；已有文件和外部操作不会撤销。
      </p>
      {failure && (
        <p role="alert" className="text-danger text-xs leading-5">
          {failure}
        </p>
      )}
      <div className="flex gap-2">
        <Button size="sm" disabled={isSending || isBusy || !draft.trim()} onClick={() => void send()}>
          {isSending ? "正在发送…" : "发送修改"}
        </Button>
        <Button size="sm" variant="outline" disabled={isSending} onClick={onClose}>
          取消
        </Button>
      </div>
    </div>
  );
}
