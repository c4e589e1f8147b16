import { FileText } from "lucide-react";
import { useCallback } from "react";
import { toast } from "sonner";
import { Button } from "../../ui/button.tsx";
import { CodeArea } from "../parts/controls.tsx";
import { showFailure } from "../parts/failures.ts";
import { Placeholder } from "../parts/states.tsx";
import { formatFileSize } from "../parts/texts.ts";
import { useBusy } from "../parts/use-busy.ts";
import { useLiveLoad } from "../parts/use-load.ts";

/** The draft lies beside its path, so that it can't be saved into another file. */
export interface OpenSkillFile {
  path: string;
  /** Present while the file is being edited. */
  draft?: string;
}

interface SkillFileViewProps {
  workspaceSlug: string;
  skillSlug: string;
  file: OpenSkillFile;
  onDraftChange: (draft: string | undefined) => void;
  onSaved: () => void;
}

export function SkillFileView({ workspaceSlug, skillSlug, file, onDraftChange, onSaved }: SkillFileViewProps) {
  const { path, draft } = file;
  const read = useCallback(
    () => pageBridge.readSkillFile(workspaceSlug, skillSlug, path),
    [workspaceSlug, skillSlug, path],
  );
  const { data, failure, update } = useLiveLoad(read, (error) =>
    showFailure("[SkillFiles] 读取文件失败:", error, "读取文件失败"),
  );
  const [saving, run] = useBusy();

  const save = async (content: string) => {
    try {
      await pageBridge.writeSkillFile(workspaceSlug, skillSlug, path, content);
      update((old) => ({ ...old, content, size: new Blob([content]).size }));
      onDraftChange(undefined);
      toast.success("已保存");
      onSaved();
    } catch (error) {
      showFailure("[SkillFiles] 保存文件失败:", error, "保存失败");
    }
  };

  if (failure && (!data || draft === undefined)) return <Placeholder>无法加载该文件</Placeholder>;
  if (!data) return <Placeholder>加载中...</Placeholder>;
  if (!data.isText) {
    return (
      <Placeholder>
        <FileText className="size-6" />
        <span className="font-mono text-ink text-xs">{path}</span>
        二进制文件（{formatFileSize(data.size)}），不支持内置编辑
      </Placeholder>
    );
  }
  return (
    <>
      <div className="flex h-11 shrink-0 items-center gap-2 border-line border-b pr-1.5 pl-3 text-xs">
        <span className="truncate font-mono">{path}</span>
        <span className="mr-auto shrink-0 text-ink-soft">{formatFileSize(data.size)}</span>
        {draft === undefined ? (
          <Button variant="ghost" size="sm" onClick={() => onDraftChange(data.content ?? "")}>
            编辑
          </Button>
        ) : (
          <>
            <Button variant="ghost" size="sm" disabled={saving} onClick={() => onDraftChange(undefined)}>
              取消
            </Button>
            <Button size="sm" disabled={saving} onClick={() => run(() => save(draft))}>
              {saving ? "保存中..." : "保存"}
            </Button>
          </>
        )}
      </div>
      {draft === undefined ? (
        <pre className="wrap-anywhere flex-1 select-text overflow-y-auto whitespace-pre-wrap px-3 py-2 text-xs leading-5">
          {data.content}
        </pre>
      ) : (
        <CodeArea
          autoFocus
          aria-label={`${path} 的内容`}
          className="flex-1 resize-none rounded-none border-0 focus-visible:outline-none"
          readOnly={saving}
          value={draft}
          onChange={({ target }) => onDraftChange(target.value)}
          data-draft={draft !== data.content || undefined}
        />
      )}
    </>
  );
}
