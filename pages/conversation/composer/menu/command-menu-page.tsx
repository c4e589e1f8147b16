// One page of the command menu, with its title, its entries and its keyboard navigation.

import type { FileSearchEntry } from "@velmora/shared/types/files.ts";
import { ArrowLeft, ChevronRight, type LucideIcon } from "lucide-react";
import { type Ref, useImperativeHandle, useRef, useState } from "react";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { Spinner } from "../../../ui/spinner.tsx";
import { useChosenOption } from "./chosen-option.ts";
import {
  type CommandItem,
  type CommandMenuPlaces,
  type CommandPage,
  filterCommandItems,
  PAGES,
  type RootItem,
} from "./command-items.ts";
import { FileListBoundary } from "./file-list-boundary.tsx";
import { FileMentionList } from "./file-mention-list.tsx";
import type { MenuKeys } from "./menu-keys.ts";
import { useCommandEntries } from "./use-command-entries.ts";

interface CommandMenuPageProps {
  ref: Ref<MenuKeys>;
  page: CommandPage;
  rootItems: readonly RootItem[];
  /** The text that was typed after the page was opened. */
  query: string;
  places: CommandMenuPlaces;
  onChoose(id: string, label: string): void;
  onChooseFile(file: FileSearchEntry): void;
  onBack(): void;
  /** Called for Enter if no command matches. In this case the "/" was only text, as in "是/否". */
  onNoCommand: MenuKeys;
}

export function CommandMenuPage({
  ref,
  page,
  rootItems,
  query,
  places,
  onChoose,
  onChooseFile,
  onBack,
  onNoCommand,
}: CommandMenuPageProps) {
  const { title, empty, icon } = PAGES[page];
  const isRoot = page === "root";
  const nothing = query.trim() && !isRoot ? "没有匹配的结果" : empty;
  const entries = useCommandEntries(page, query, places);
  const items = filterCommandItems(isRoot ? rootItems : entries.items, query);
  const { sessionEntries, workspaceEntries } = entries.files;
  const hasFiles = sessionEntries.length + workspaceEntries.length > 0;

  const [selected, setSelected] = useState({ query, index: 0 });
  const index = selected.query === query ? Math.min(selected.index, Math.max(0, items.length - 1)) : 0;
  const select = (next: number) => setSelected({ query, index: (next + items.length) % Math.max(1, items.length) });
  const chooseSelected = () => items[index] && onChoose(items[index].id, items[index].label);

  const fileKeys = useRef<MenuKeys>(null);
  useImperativeHandle(ref, () => (event) => {
    // Ignores Enter until the search has finished, because the files that are shown may belong to an earlier search.
    if (page === "files" && event.key === "Enter" && (entries.isLoading || !hasFiles)) return true;
    if (fileKeys.current?.(event)) return true;
    if (isRoot && items.length === 0 && event.key === "Enter") return onNoCommand(event);
    const steps: Record<string, (() => void) | false> = {
      ArrowLeft: !isRoot && onBack,
      ...(page !== "files" && {
        ArrowUp: () => select(index - 1),
        ArrowDown: () => select(index + 1),
        ArrowRight: chooseSelected,
        Enter: chooseSelected,
      }),
    };
    const step = steps[event.key];
    if (!step) return false;
    step();
    return true;
  });

  return (
    <>
      <div className="flex h-10 shrink-0 items-center gap-1.5 px-3 font-medium text-sm">
        {!isRoot && (
          <Button
            variant="ghost"
            size="icon-sm"
            className="-ml-1.5"
            aria-label="返回命令根菜单"
            tabIndex={-1}
            onMouseDown={onBack}
          >
            <ArrowLeft />
          </Button>
        )}
        {title}
        {page === "skills" && <span className="font-normal text-ink-soft text-xs">继续输入以搜索</span>}
        {entries.isLoading && <Spinner className="ml-auto size-3.5" />}
      </div>
      <div className="h-88 min-h-0 overflow-y-auto px-1 pb-1">
        {page === "files" && hasFiles && (
          <FileListBoundary>
            <FileMentionList
              ref={fileKeys}
              sessionEntries={sessionEntries}
              workspaceEntries={workspaceEntries}
              onSelect={onChooseFile}
              onBack={onBack}
            />
          </FileListBoundary>
        )}
        {items.length > 0 && (
          <div role="listbox" aria-label={title}>
            {items.map((item, row) => (
              <Option
                key={item.id}
                item={item}
                icon={icon}
                isSelected={row === index}
                onSelect={() => row !== index && select(row)}
                onChoose={() => onChoose(item.id, item.label)}
              />
            ))}
          </div>
        )}
        {items.length === 0 && !hasFiles && (
          <p role="status" className="px-2 py-8 text-center text-ink-soft text-sm">
            {entries.isLoading ? "正在加载…" : entries.hasFailed ? "没能读取，请返回后再试" : nothing}
          </p>
        )}
      </div>
      <p aria-hidden className="border-line border-t px-3 py-1.5 text-ink-soft text-xs">
        {isRoot ? "↑ ↓ 选择  ·  → 或 Enter 进入  ·  Esc 关闭" : "↑ ↓ 选择  ·  ← 返回  ·  Enter 确认  ·  Esc 关闭"}
      </p>
    </>
  );
}

interface OptionProps {
  item: CommandItem & { icon?: LucideIcon; opensPage?: boolean };
  icon?: LucideIcon;
  isSelected: boolean;
  onSelect(): void;
  onChoose(): void;
}

function Option({ item, icon, isSelected, onSelect, onChoose }: OptionProps) {
  const { label, description, icon: Icon = icon, opensPage } = item;
  const option = useChosenOption<HTMLDivElement>(isSelected);
  return (
    <div
      ref={option}
      role="option"
      aria-selected={isSelected}
      tabIndex={-1}
      onPointerMove={onSelect}
      onMouseDown={onChoose}
      className={classNames("flex items-center gap-2.5 rounded-md px-2 py-1.5", isSelected && "bg-hover")}
    >
      {Icon && <Icon aria-hidden className="size-4 shrink-0 text-ink-soft" />}
      <span className="min-w-0 grow">
        <span className="block truncate text-sm">{label}</span>
        {description && <span className="block truncate text-ink-soft text-xs">{description}</span>}
      </span>
      {opensPage && <ChevronRight aria-hidden className="size-4 shrink-0 text-ink-soft" />}
    </div>
  );
}
