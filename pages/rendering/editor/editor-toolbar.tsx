// The formatting controls above the rich editor.
import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import {
  Bold,
  Code,
  Heading1,
  Heading2,
  Heading3,
  Italic,
  Link,
  List,
  ListOrdered,
  ListTodo,
  type LucideIcon,
  Minus,
  Quote,
  Redo2,
  SquareCode,
  Strikethrough,
  Table,
  Underline,
  Undo2,
  Unlink,
} from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { isMacPlatform } from "../../rules/platform.ts";
import { Button, type ButtonProps } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { isFocusFree } from "../../ui/focus-return.ts";
import { ToolbarDivider } from "../../ui/icon-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/popover.tsx";
import { TextField } from "../../ui/text-field.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";

export interface EditorAction {
  icon: LucideIcon;
  label: string;
  run(chain: ChainedCommands): ChainedCommands;
}

interface Format extends EditorAction {
  /** The key that is pressed together with the command or control key. */
  key?: string;
  /** The button is shown as pressed if the selection has this node or mark. */
  shows?: [name: string, attributes?: object];
}

const heading = (level: 1 | 2 | 3, icon: LucideIcon): Format => ({
  icon,
  label: `标题 ${level}`,
  shows: ["heading", { level }],
  run: (chain) => chain.toggleHeading({ level }),
});

const FORMATS: Format[][] = [
  [heading(1, Heading1), heading(2, Heading2), heading(3, Heading3)],
  [
    { icon: Bold, label: "加粗", key: "B", shows: ["bold"], run: (chain) => chain.toggleBold() },
    { icon: Italic, label: "斜体", key: "I", shows: ["italic"], run: (chain) => chain.toggleItalic() },
    { icon: Underline, label: "下划线", key: "U", shows: ["underline"], run: (chain) => chain.toggleUnderline() },
    { icon: Strikethrough, label: "删除线", shows: ["strike"], run: (chain) => chain.toggleStrike() },
    { icon: Code, label: "行内代码", key: "E", shows: ["code"], run: (chain) => chain.toggleCode() },
  ],
  [
    { icon: List, label: "无序列表", shows: ["bulletList"], run: (chain) => chain.toggleBulletList() },
    { icon: ListOrdered, label: "有序列表", shows: ["orderedList"], run: (chain) => chain.toggleOrderedList() },
    { icon: ListTodo, label: "待办清单", shows: ["taskList"], run: (chain) => chain.toggleTaskList() },
  ],
  [
    { icon: Quote, label: "引用", shows: ["blockquote"], run: (chain) => chain.toggleBlockquote() },
    { icon: SquareCode, label: "代码块", shows: ["codeBlock"], run: (chain) => chain.toggleCodeBlock() },
    { icon: Minus, label: "分隔线", run: (chain) => chain.setHorizontalRule() },
  ],
];

/** In a narrow toolbar, a group moves to the next line as a whole, so that no line begins with a divider. */
const GROUP = "flex items-center gap-0.5";

interface EditorToolbarProps {
  editor: Editor;
  disabled: boolean;
  isLinkOpen: boolean;
  onLinkOpenChange(open: boolean): void;
}

export function EditorToolbar({ editor, disabled, isLinkOpen, onLinkOpenChange }: EditorToolbarProps) {
  const state = useEditorState({
    editor,
    selector: () => ({
      pressed: FORMATS.map((group) => group.map(({ shows }) => shows && editor.isActive(...shows))),
      isInLink: editor.isActive("link"),
      canUndo: editor.can().undo(),
      canRedo: editor.can().redo(),
    }),
  });
  const perform = (run: EditorAction["run"]) => () => run(editor.chain().focus()).run();
  return (
    <fieldset
      aria-label="格式"
      disabled={disabled}
      className="flex min-w-0 shrink-0 flex-wrap items-center gap-0.5 border-line border-b px-2 py-1"
    >
      {FORMATS.map((group, groupIndex) => (
        <span key={group[0]!.label} className={GROUP}>
          {group.map(({ icon, label, key, run }, index) => (
            <EditorToolbarButton
              key={label}
              icon={icon}
              label={label}
              shortcut={key && withCommandKey(key)}
              active={state.pressed[groupIndex]![index]}
              onClick={perform(run)}
            />
          ))}
          <ToolbarDivider />
        </span>
      ))}
      <span className={GROUP}>
        <LinkPopover editor={editor} active={state.isInLink} open={isLinkOpen} onOpenChange={onLinkOpenChange} />
        <TableSizePicker editor={editor} />
        <ToolbarDivider />
      </span>
      <EditorToolbarButton
        icon={Undo2}
        label="撤销"
        shortcut={withCommandKey("Z")}
        disabled={!state.canUndo}
        onClick={perform((chain) => chain.undo())}
      />
      <EditorToolbarButton
        icon={Redo2}
        label="重做"
        shortcut={withCommandKey("Y")}
        disabled={!state.canRedo}
        onClick={perform((chain) => chain.redo())}
      />
    </fieldset>
  );
}

const withCommandKey = (key: string) => (isMacPlatform() ? `⌘${key}` : `Ctrl+${key}`);

interface EditorToolbarButtonProps extends ButtonProps {
  icon: LucideIcon;
  label: string;
  shortcut?: string;
  active?: boolean;
}

/** A click on the button doesn't change the editor's selection. */
export function EditorToolbarButton({
  icon: Icon,
  label,
  shortcut,
  active,
  className,
  ...props
}: EditorToolbarButtonProps) {
  const hint = (
    <>
      {label}
      {shortcut && <span className="opacity-60"> {shortcut}</span>}
    </>
  );
  return (
    <Tooltip side="bottom" content={hint}>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={label}
        aria-pressed={active}
        onMouseDown={(event) => event.preventDefault()}
        className={classNames("aria-pressed:bg-accent/15 aria-pressed:text-accent", className)}
        {...props}
      >
        <Icon />
      </Button>
    </Tooltip>
  );
}

/** When a popover is closed, the focus returns to the text instead of the popover's button. */
const returnTo = (editor: Editor) => (event: Event) => {
  event.preventDefault();
  if (!editor.isDestroyed && isFocusFree()) editor.view.focus();
};

interface LinkPopoverProps {
  editor: Editor;
  active: boolean;
  open: boolean;
  onOpenChange(open: boolean): void;
}

function LinkPopover({ editor, active, open, onOpenChange }: LinkPopoverProps) {
  const apply = (href: string) => {
    const chain = editor.chain().focus().extendMarkRange("link");
    if (!href) chain.unsetLink().run();
    else if (active || !editor.state.selection.empty) chain.setLink({ href }).run();
    // Without a selection, the address is inserted as the link's text.
    else if (editor.can().setLink({ href })) {
      chain.insertContent({ type: "text", text: href, marks: [{ type: "link", attrs: { href } }] }).run();
    }
    onOpenChange(false);
  };
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <EditorToolbarButton icon={Link} label="链接" shortcut={withCommandKey("K")} active={active} />
      </PopoverTrigger>
      <PopoverContent side="bottom" className="flex w-80 items-center gap-1.5" onCloseAutoFocus={returnTo(editor)}>
        <LinkFields editor={editor} active={active} onApply={apply} />
      </PopoverContent>
    </Popover>
  );
}

function LinkFields({ editor, active, onApply }: { editor: Editor; active: boolean; onApply(href: string): void }) {
  const [href, setHref] = useState<string>(() => editor.getAttributes("link").href ?? "");
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    onApply(href.trim());
  };
  return (
    <>
      <TextField
        type="url"
        aria-label="链接地址"
        placeholder="https://..."
        className="h-8"
        value={href}
        onChange={(event) => setHref(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <Button size="sm" onClick={() => onApply(href.trim())}>
        确认
      </Button>
      {active && (
        <EditorToolbarButton icon={Unlink} label="移除链接" className="text-danger" onClick={() => onApply("")} />
      )}
    </>
  );
}

const SIZES = [1, 2, 3, 4, 5, 6];

function TableSizePicker({ editor }: { editor: Editor }) {
  const [open, setOpen] = useState(false);
  const [size, setSize] = useState<{ rows: number; cols: number }>();
  const insert = (rows: number, cols: number) => {
    editor.chain().focus().insertTable({ rows, cols, withHeaderRow: true }).run();
    setOpen(false);
  };
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <EditorToolbarButton icon={Table} label="插入表格" />
      </PopoverTrigger>
      <PopoverContent side="bottom" align="start" className="w-auto" onCloseAutoFocus={returnTo(editor)}>
        <p className="mb-1.5 text-center text-ink-soft text-xs">{size ? `${size.rows} × ${size.cols}` : "选择大小"}</p>
        <div className="grid grid-cols-6 gap-1">
          {SIZES.flatMap((rows) =>
            SIZES.map((cols) => (
              <button
                key={`${rows} ${cols}`}
                type="button"
                aria-label={`${rows} × ${cols}`}
                onMouseEnter={() => setSize({ rows, cols })}
                onKeyUp={() => setSize({ rows, cols })}
                onClick={() => insert(rows, cols)}
                className={classNames(
                  "size-5 rounded-sm border",
                  size && rows <= size.rows && cols <= size.cols ? "border-accent bg-accent/20" : "border-line",
                )}
              />
            )),
          )}
        </div>
      </PopoverContent>
    </Popover>
  );
}
