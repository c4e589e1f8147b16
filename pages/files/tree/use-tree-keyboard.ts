// Keyboard navigation in a file tree. One row is current: it can be reached with Tab, and the arrow keys move from
// there.
import { type KeyboardEvent, type RefObject, useState } from "react";
import { flushSync } from "react-dom";
import { type FileTreeEntry, keyOf, type TreeModel, type TreeRow } from "./tree-model.ts";

export function useTreeKeyboard(
  model: TreeModel,
  rows: readonly TreeRow[],
  list: RefObject<HTMLElement | null>,
  choose: (row: TreeRow, isAdded: boolean) => void,
) {
  const [currentKey, setCurrentKey] = useState<string>();
  const current = rows.find(({ key }) => key === currentKey) ?? rows[0];
  /** This row is always rendered. */
  const currentElement = () => list.current?.querySelector<HTMLElement>('[role=treeitem][tabindex="0"]');
  const draw = (row: TreeRow) => {
    flushSync(() => setCurrentKey(row.key));
    return currentElement();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const target = event.target as HTMLElement;
    if (!current || target.role !== "treeitem") return;
    const go = (row: TreeRow | undefined) => row && draw(row)?.focus();
    const isEntry = (row: TreeRow) => !row.isEmptyMark;
    const next = () => go(rows.slice(current.index + 1, current.index + 3).find(isEntry));
    const { entry, isOpen } = current;
    const chooseCurrent = () => choose(current, event.ctrlKey || event.metaKey);
    const step = {
      ArrowDown: next,
      ArrowUp: () => go(rows.slice(0, current.index).findLast(isEntry)),
      Home: () => go(rows[0]),
      End: () => go(rows.findLast(isEntry)),
      ArrowRight: () => entry.isDirectory && (isOpen ? next() : model.setOpen(entry, true)),
      ArrowLeft: () => (isOpen ? model.setOpen(entry, false) : go(current.parent)),
      Enter: chooseCurrent,
      " ": chooseCurrent,
    }[event.key];
    if (!step) return;
    event.preventDefault();
    step();
  };

  return {
    current,
    draw,
    onKeyDown,
    setCurrent: (row: TreeRow) => setCurrentKey(row.key),
    /** Makes the renamed entry current again, because its row gets a new key. */
    follow: ({ rootPath }: FileTreeEntry, path: string) => setCurrentKey(keyOf({ rootPath, path })),
    focusCurrent: () => currentElement()?.focus(),
  };
}
