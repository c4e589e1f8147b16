// The scratch pad, a single page for notes. It is shown in a tab or in a pane next to a session.
import { VoiceDictationButton } from "../../dictation/voice-dictation-button.tsx";
import "../../rendering/markdown/markdown.css";
import "../../rendering/editor/editor.css";
import "./scratch-pad.css";
import type { Editor } from "@tiptap/core";
import { useAtomValue, useSetAtom } from "jotai";
import { List, ListTodo, PanelRightOpen, X } from "lucide-react";
import { type MouseEvent, useCallback, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { toast } from "sonner";
import type { AutoSave } from "../../drafts/auto-save.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { closeScratchPadSplitAtom } from "../../state/scratch-pad.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { ExportMenu } from "./export-menu.tsx";
import { moveScratchPadToSplitAtom } from "./pad-actions.ts";
import { PadPictureDialog } from "./pad-picture-dialog.tsx";
import { PadSelectionActions } from "./pad-selection-actions.tsx";
import { loadPadTextAtom, type PadText, padTextAtom } from "./pad-text.ts";
import { usePadEditor } from "./use-pad-editor.ts";

export function ScratchPadTabPage() {
  return <ScratchPad variant="page" />;
}

export function ScratchPadSplitPane() {
  const close = useSetAtom(closeScratchPadSplitAtom);
  return (
    <section aria-label="草稿分屏" className="flex h-full min-w-0 flex-col">
      <header className="flex h-[34px] shrink-0 items-center justify-between border-line border-b pr-1 pl-4 font-medium text-xs">
        草稿
        <IconButton label="关闭草稿分屏" icon={X} onClick={() => close()} />
      </header>
      <ScratchPad variant="pane" />
    </section>
  );
}

type Variant = "page" | "pane";

function ScratchPad({ variant }: { variant: Variant }) {
  const text = useAtomValue(padTextAtom);
  const page = useRef<HTMLDivElement>(null);
  const editor = usePadEditor(page, text);
  const writeAtEnd = (event: MouseEvent) => {
    if (!editor || event.button !== 0 || event.target !== page.current) return;
    event.preventDefault();
    // If the pad ends with a picture, a table or code, adds an empty line below it for writing.
    const { doc } = editor.state;
    const last = doc.lastChild!;
    if (last.isLeaf || last.type.spec.code || last.type.name === "table") {
      editor.commands.insertContentAt(doc.content.size, { type: "paragraph" });
    }
    editor.commands.focus("end");
  };
  return (
    <div className="scratch-pad relative flex h-full min-h-0 min-w-0 flex-col">
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className={classNames("flex min-h-full flex-col", variant === "page" ? "mx-auto max-w-3xl px-8" : "px-3")}>
          {variant === "page" ? <PageHeader /> : <p className="px-1 py-2 text-ink-soft text-xs">自动保存到本地</p>}
          <Loading isFirst={!text} />
          {/* biome-ignore lint/a11y/noStaticElementInteractions: it only enlarges the clickable area of the editor */}
          <div ref={page} className="flex-1 cursor-text pb-20" onMouseDown={writeAtEnd} />
        </div>
      </div>
      {editor && (
        <VoiceDictationButton className="absolute bottom-22 left-1/2 -translate-x-1/2 rounded-full border border-line bg-raised shadow-menu" />
      )}
      <BottomBar editor={editor} text={text} variant={variant} />
      {editor && <PadSelectionActions editor={editor} />}
      {editor && <PadPictureDialog editor={editor} />}
    </div>
  );
}

function PageHeader() {
  const moveToSplit = useSetAtom(moveScratchPadToSplitAtom);
  const move = () => moveToSplit() || toast.info("先打开一个Velmora工作，再把草稿放到右侧。");
  return (
    <header className="mx-1 mb-4 border-line border-b pt-6 pb-5">
      <div className="flex items-center justify-between">
        <h1 className="font-semibold text-xl">草稿页</h1>
        <IconButton label="在右侧边栏打开草稿" icon={PanelRightOpen} onClick={move} />
      </div>
      <p className="mt-1 text-ink-soft">临时记录内容、整理待办、暂存剪贴板文本，稍后再导出到工作或项目。</p>
      <div className="mt-3 flex flex-wrap gap-1.5 text-ink-soft text-xs">
        {["临时笔记", "待办草稿", "剪贴板暂存"].map((label) => (
          <span key={label} className="rounded-full bg-side px-2.5 py-0.5">
            {label}
          </span>
        ))}
      </div>
    </header>
  );
}

/** Reads the file. Only the first time, there is nothing else to show. */
function Loading({ isFirst }: { isFirst: boolean }) {
  const loadPad = useSetAtom(loadPadTextAtom);
  const [problem, setProblem] = useState("");
  const load = useCallback(() => {
    setProblem("");
    loadPad().catch((error) => setProblem(getIpcErrorMessage(error, "草稿无法读取")));
  }, [loadPad]);
  useEffect(load, [load]);
  if (!isFirst) return null;
  if (!problem) return <p className="p-1 text-ink-soft">加载中…</p>;
  return (
    <div role="alert" className="flex flex-col items-start gap-3 p-1">
      <p className="text-danger">{problem}</p>
      <Button variant="outline" size="sm" onClick={load}>
        重试
      </Button>
    </div>
  );
}

const PROMISES: Record<Variant, string> = { page: "内容自动保存到本地", pane: "草稿自动保存" };
/** In a narrow pane, only the icons are shown. */
const BAR_BUTTON = "h-6 gap-1 px-1.5 font-normal text-xs @max-xs:[&>span]:sr-only [&_svg]:size-3.5";
const ABOVE_NARROW_BAR = "@max-xs:absolute @max-xs:bottom-full @max-xs:bg-page";

const listenToNothing = () => () => {};

const LIST_BUTTONS = [
  ["待办清单", ListTodo, "插入 / 切换待办清单（也可在行首输入 [ ] 加空格）", "toggleTaskList"],
  ["无序列表", List, "插入 / 切换无序列表（也可在行首输入 - 加空格）", "toggleBulletList"],
] as const;

interface BottomBarProps {
  editor: Editor | null;
  text: AutoSave<PadText> | null;
  variant: Variant;
}

function BottomBar({ editor, text, variant }: BottomBarProps) {
  const saveFails = useSyncExternalStore(text?.subscribe ?? listenToNothing, () => text?.isFailing ?? false);
  return (
    <footer className="@container relative flex h-corner shrink-0 items-center gap-0.5 border-line border-t pr-corner-side pb-4 pl-1.5 text-xs">
      {LIST_BUTTONS.map(([label, Icon, title, command]) => (
        <Button
          key={label}
          variant="ghost"
          title={title}
          disabled={!editor}
          className={BAR_BUTTON}
          onClick={() => editor?.chain().focus()[command]().run()}
        >
          <Icon />
          <span>{label}</span>
        </Button>
      ))}
      <span
        role="status"
        className={classNames(
          "min-w-0 flex-1 truncate px-2",
          saveFails ? `text-danger ${ABOVE_NARROW_BAR}` : "text-ink-soft @max-xs:px-0",
        )}
      >
        {saveFails ? "草稿没能保存" : PROMISES[variant]}
      </span>
      <ExportMenu editor={editor} className={BAR_BUTTON} />
    </footer>
  );
}
