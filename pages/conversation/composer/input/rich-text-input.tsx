// The text field of all composers. The message text is updated after every change. Files, skills and the like are chips
// in the field, and tokens in the message text.
import { insertPlainText } from "./clipboard.ts";
import "./rich-text-input.css";
import { type Editor, EditorContent, useEditorState } from "@tiptap/react";
import { useAtomValue } from "jotai";
import { Maximize2, Minimize2 } from "lucide-react";
import { type Ref, type RefObject, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import { uniqueNonEmptyStrings } from "../../../rules/paths.ts";
import { useOpenFilePreview } from "../../../state/open-file.ts";
import { richTextRenderingAtom } from "../../../state/preferences.ts";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { takeFocusSoon } from "../../../ui/focus-return.ts";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { useDictatedText } from "../dictated-text.ts";
import type { CommandMenuPlaces } from "../menu/command-items.ts";
import { type CommandActions, CommandMenu } from "../menu/command-menu.tsx";
import { useRootItems } from "../menu/use-root-items.ts";
import type { InputRules } from "./behaviour.ts";
import type { Draft } from "./draft-link.ts";
import { createInputHandle, type RichTextInputHandle } from "./input-handle.ts";
import { estimateInputLines } from "./input-lines.ts";
import { announceQuickSwitchKey } from "./quick-switch-keys.ts";
import { type ComposerEditor, useComposerEditor } from "./use-composer-editor.ts";

export interface RichTextInputProps extends Draft, Omit<InputRules, "onImageClick">, CommandMenuPlaces {
  ref?: Ref<RichTextInputHandle>;
  /** The label for screen readers. */
  label: string;
  placeholder?: string;
  /** Whether the placeholder is a suggested message. */
  suggestionActive?: boolean;
  className?: string;
  disabled?: boolean;
  /** Whenever this value changes, the field gets the focus. */
  autoFocusTrigger?: unknown;
  /** Whether a long text can be collapsed. */
  collapsible?: boolean;
  /**
   * Whether chips and the command menu are available. By default, this is the case if there is a workspace or a folder.
   */
  enableMentions?: boolean;
  /** For a text that is already Markdown. It isn't converted. */
  isPlain?: boolean;
  commandActions?: CommandActions;
}

export function RichTextInput(props: RichTextInputProps) {
  const { placeholder = "有什么可以帮助到你的呢？", workspacePath, workspaceSlug } = props;
  const { enableMentions: hasMentions = Boolean(workspacePath || workspaceSlug) } = props;
  const isFormatted = useAtomValue(richTextRenderingAtom) && !props.isPlain;
  const latest = useLatest({ ...props, placeholder, onImageClick: useImagePreview(props) });
  const made = useComposerEditor(latest, { isFormatted, hasMentions });
  return made && <EditorField {...props} {...made} placeholder={placeholder} />;
}

const TALL_LINES = 5;

function EditorField({ editor, draft, typedCommand, menuKeys, ...props }: RichTextInputProps & ComposerEditor) {
  const { ref, disabled = false, placeholder, collapsible, className, suggestionActive } = props;
  const { value, draftScopeKey, draftSyncVersion } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the HTML changes only together with the text
  useLayoutEffect(() => draft.show(props), [draft, value, draftScopeKey, draftSyncVersion]);
  useLayoutEffect(() => editor.setEditable(!disabled, false), [editor, disabled]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an empty transaction renders the new placeholder
  useEffect(() => editor.view.dispatch(editor.state.tr), [editor, placeholder, disabled]);
  useAutoFocus(editor, !disabled, props.autoFocusTrigger);
  useImperativeHandle(ref, () => createInputHandle(editor), [editor]);
  const takeDictation = useDictatedText(!disabled, (text) => {
    insertPlainText(editor, text);
    editor.view.focus();
  });

  const isTall = useEditorState({ editor, selector: () => estimateInputLines(editor.state.doc) > TALL_LINES });
  const rootItems = useRootItems();
  const [isCollapsed, setIsCollapsed] = useState(false);
  if (isCollapsed && !isTall) setIsCollapsed(false);
  const height = isCollapsed ? "max-h-[101px]" : isTall ? "max-h-[min(500px,100vh-300px)]" : "max-h-[200px]";
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only observes events in the text
    <div
      className={classNames(
        "rich-text-input relative flex min-h-0 flex-col",
        disabled && "cursor-not-allowed opacity-60",
        suggestionActive && "[--placeholder-style:italic]",
        className,
      )}
      onKeyDownCapture={({ nativeEvent }) => announceQuickSwitchKey(nativeEvent)}
      onKeyUpCapture={({ nativeEvent }) => announceQuickSwitchKey(nativeEvent)}
      onFocus={takeDictation}
    >
      <EditorContent editor={editor} className={classNames("min-h-11 overflow-y-auto", height)} />
      {collapsible && isTall && (
        <FoldButton isCollapsed={isCollapsed} onClick={() => setIsCollapsed((collapsed) => !collapsed)} />
      )}
      {typedCommand && (
        <CommandMenu
          ref={menuKeys}
          editor={editor}
          typed={typedCommand}
          rootItems={props.commandActions ? rootItems : rootItems.filter((item) => item.opensPage)}
          places={props}
          actions={props.commandActions}
        />
      )}
    </div>
  );
}

/** For event handlers that need the latest properties. */
function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}

/** Returns undefined without a session, because files can only be opened for a session. */
function useImagePreview({ sessionId, workspacePath, attachedDirs = [], sessionAttachedDirs = [] }: CommandMenuPlaces) {
  const openFilePreview = useOpenFilePreview();
  if (!sessionId) return undefined;
  const basePaths = uniqueNonEmptyStrings([workspacePath, ...attachedDirs, ...sessionAttachedDirs]);
  return (filePath: string) =>
    openFilePreview(sessionId, {
      filePath,
      previewOnly: true,
      readOnly: true,
      ...(basePaths.length > 0 && { basePaths }),
    });
}

function useAutoFocus(editor: Editor, isEnabled: boolean, trigger: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new trigger
  useEffect(() => {
    if (!isEnabled) return;
    // The editor's own command waits for the next frame, which could close a menu that was opened meanwhile.
    return takeFocusSoon(() => editor.view.focus());
  }, [editor, isEnabled, trigger]);
}

function FoldButton({ isCollapsed, onClick }: { isCollapsed: boolean; onClick: () => void }) {
  const label = isCollapsed ? "展开输入框" : "折叠输入框";
  return (
    <Tooltip content={label}>
      <Button variant="ghost" size="icon-sm" aria-label={label} className="absolute right-2 bottom-1" onClick={onClick}>
        {isCollapsed ? <Maximize2 /> : <Minimize2 />}
      </Button>
    </Tooltip>
  );
}
