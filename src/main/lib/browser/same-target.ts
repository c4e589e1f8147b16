// Lists use their elements again for other rows, also between a look and the step that follows it. So a step first makes
// sure that its reference still leads to what the agent was told.
import { BROWSER_WORDS } from "../../../host/partitions/browser-words.ts";
import { type Action, beginAction } from "./action.ts";
import type { BrowserElementRef } from "./model.ts";
import type { Operation } from "./queue.ts";
import { readPage } from "./reading.ts";
import { collectElements, quotable } from "./rules/page-elements.ts";
import { type AxNode, textValue } from "./rules/page-tree.ts";
import { haveClocksGoneOn, isInRow, isSameName } from "./rules/same-names.ts";
import { buildBrowserListedFunction, buildBrowserRowFunction } from "./rules/scripts.ts";

const NAME_LENGTH = 80;

/** `node` is the element as it is now, if that has been read. */
export async function assertSameTarget(operation: Operation, target: BrowserElementRef, node?: AxNode): Promise<void> {
  const action = beginAction(operation);
  await assertSameName(operation, action, target, node ?? (await readAxNode(action, target)));
  await assertSameRow(operation, action, target);
}

/** Undefined if the element isn't shown. */
export async function readAxNode(
  action: Action,
  { backendNodeId, process }: Pick<BrowserElementRef, "backendNodeId" | "process">,
): Promise<AxNode | undefined> {
  const query = { backendNodeId, fetchRelatives: false };
  try {
    const { nodes } = await action.send<{ nodes?: AxNode[] }>("Accessibility.getPartialAXTree", query, process);
    return nodes?.find((node) => node.backendDOMNodeId === backendNodeId);
  } catch (error) {
    if (BROWSER_WORDS.noBox.test(String(error))) return undefined;
    throw error;
  }
}

/** A control that isn't in a list may change its name, such as one that counts or shows the news. */
async function assertSameName(
  { tab }: Operation,
  action: Action,
  target: BrowserElementRef,
  node: AxNode | undefined,
): Promise<void> {
  const name = textValue(node?.name);
  if (!node || node.ignored || target.editable || !target.name || name === target.name) return;
  // Not that of an option, which a list shows when it was chosen.
  const isAnothers = [...tab.refs.values()].some((other) => other.role === target.role && other.name === name);
  if (!isAnothers) {
    if (isSameName(name, target, (Date.now() - target.seenAt) / 1000)) return;
    const { result } = await action.callOn(target, buildBrowserListedFunction());
    if (result?.value !== true) return;
  }
  throw new Error(
    `没有操作：页面变了，${target.label} 现在是「${quotable(name, NAME_LENGTH)}」。请重新观察，再选要操作的那一项。`,
  );
}

async function assertSameRow(operation: Operation, action: Action, target: BrowserElementRef): Promise<void> {
  const { label, rows, seenAt } = target;
  if (!rows) return;
  const { result } = await action.callOn(target, buildBrowserRowFunction(rows));
  if (result?.value === true) return;
  const all = collectElements(await readPage(operation), { isEachTextApart: true });
  const find = ({ backendNodeId, process }: BrowserElementRef) =>
    all.find(({ node }) => node.backendNodeId === backendNodeId && node.frame.process?.id === process?.id);
  const element = find(target);
  const same = all.filter(({ role, name }) => role === element?.role && name === element.name);
  if (!element || rows.some((row) => isInRow(element, row, same))) return;
  const alike = [...operation.tab.refs.values()].filter(
    (other) => other.role === target.role && other.name === target.name && other.seenAt === seenAt,
  );
  const told = alike.map((other) => ({ element: find(other), row: other.rows?.[0] ?? "" }));
  if (haveClocksGoneOn(told, same, (Date.now() - seenAt) / 1000)) return;
  throw new Error(
    `没有操作：页面变了，${label} 已经不在「${quotable(rows[0]!, NAME_LENGTH)}」这一行。请重新观察，再选要操作的那一项。`,
  );
}
