// A menu for rows and columns, shown beside the selection if it is in a table.
import type { Editor } from "@tiptap/core";
import { NodeSelection } from "@tiptap/pm/state";
import { BubbleMenu } from "@tiptap/react/menus";
import {
  BetweenHorizontalEnd,
  BetweenHorizontalStart,
  BetweenVerticalEnd,
  BetweenVerticalStart,
  Columns3,
  Rows3,
  Trash2,
} from "lucide-react";
import { Fragment } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ToolbarDivider } from "../../ui/icon-button.tsx";
import { FLOATING } from "../../ui/menu-styles.ts";
import { type EditorAction, EditorToolbarButton } from "./editor-toolbar.tsx";

/** The first group inserts, the others delete. */
const GROUPS: EditorAction[][] = [
  [
    { icon: BetweenHorizontalStart, label: "上方插入行", run: (chain) => chain.addRowBefore() },
    { icon: BetweenHorizontalEnd, label: "下方插入行", run: (chain) => chain.addRowAfter() },
    { icon: BetweenVerticalStart, label: "左侧插入列", run: (chain) => chain.addColumnBefore() },
    { icon: BetweenVerticalEnd, label: "右侧插入列", run: (chain) => chain.addColumnAfter() },
  ],
  [
    { icon: Rows3, label: "删除行", run: (chain) => chain.deleteRow() },
    { icon: Columns3, label: "删除列", run: (chain) => chain.deleteColumn() },
  ],
  [{ icon: Trash2, label: "删除表格", run: (chain) => chain.deleteTable() }],
];

export function TableBubbleMenu({ editor }: { editor: Editor }) {
  return (
    <BubbleMenu
      editor={editor}
      pluginKey="tableBubbleMenu"
      shouldShow={shouldShowTableMenu}
      className={classNames(FLOATING, "z-20 flex items-center gap-0.5 p-1")}
    >
      {GROUPS.map((group, index) => (
        <Fragment key={group[0]!.label}>
          {index > 0 && <ToolbarDivider />}
          {group.map(({ icon, label, run }) => (
            <EditorToolbarButton
              key={label}
              icon={icon}
              label={label}
              className={index > 0 ? "text-danger hover:text-danger" : undefined}
              onClick={() => run(editor.chain().focus()).run()}
            />
          ))}
        </Fragment>
      ))}
    </BubbleMenu>
  );
}

function shouldShowTableMenu({ editor }: { editor: Editor }): boolean {
  const { selection } = editor.state;
  if (!editor.isEditable || selection instanceof NodeSelection) return false;
  return [selection.$from, selection.$to].some((end) =>
    Array.from({ length: end.depth }, (_, depth) => end.node(depth + 1)).some(({ type }) => type.name === "table"),
  );
}
