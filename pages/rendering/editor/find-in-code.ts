// Lets the find bar search the code viewer. The viewer only renders visible rows, so matches are counted in its text,
// and marked in the rows that are rendered.
import type { FileContents, FileDiffMetadata } from "@pierre/diffs";
import { FIND_CONTENT_EVENT, offerOwnSearch, revealMark, type Search, type Span, TextMarks } from "./find-marks.ts";

type Side = "additions" | "deletions";

/** The parts of a viewer for a file or a diff that are needed here. */
interface Viewer {
  file?: FileContents;
  fileDiff?: FileDiffMetadata;
  revealLine?(line: number): unknown;
  scrollToLine?(line: number, align: ScrollLogicalPosition, onDone: () => void): void;
}

interface Row {
  side: Side;
  line: number;
  text: string;
  /** The nearest line of the new text, because the viewer can't scroll to removed lines. */
  near: number;
}

interface Shown {
  content: unknown;
  /** Marks the matches in newly rendered rows. Only set during a search. */
  repaint?: () => void;
}

const shown = new WeakMap<HTMLElement, Shown>();

/** To be called by the viewer's `onPostRender`. */
export function offerCodeToFind(host: HTMLElement, viewer: Viewer, phase: string): void {
  if (phase === "unmount") return;
  const content = viewer.fileDiff ?? viewer.file?.contents;
  const known = shown.get(host);
  if (known && known.content === content) {
    known.repaint?.();
    return;
  }
  const entry: Shown = { content };
  shown.set(host, entry);
  offerOwnSearch(host, (search) => searchViewer(search, host, viewer, entry));
  host.dispatchEvent(new Event(FIND_CONTENT_EVENT, { bubbles: true }));
}

function searchViewer(search: Search, host: HTMLElement, viewer: Viewer, entry: Shown): void {
  const marks = new TextMarks();
  const spansOfRow = new Map<string, Span[]>();
  let active = -1;
  const reveal = ({ near }: Row, index: number) => {
    if (marks.first(index)?.isConnected) return marks.reveal(index);
    viewer.revealLine?.(near);
    viewer.scrollToLine?.(near, "center", () => index === active && revealMark(marks.first(index)));
  };
  for (const row of viewer.fileDiff ? rowsOfDiff(viewer.fileDiff) : rowsOfFile(viewer.file?.contents ?? "")) {
    const spans = search.match(row.text.replace(/\r?\n$/, ""), (index) => reveal(row, index));
    if (spans.length > 0) spansOfRow.set(`${row.side} ${row.line}`, spans);
  }
  entry.repaint = () => {
    marks.clear();
    for (const row of host.shadowRoot?.querySelectorAll<HTMLElement>("[data-line]") ?? []) {
      const isDeletion = row.dataset.lineType === "change-deletion" || row.closest("[data-deletions]");
      const spans = spansOfRow.get(`${isDeletion ? "deletions" : "additions"} ${row.dataset.line}`);
      if (spans) markRow(marks, row, spans);
    }
  };
  entry.repaint();
  search.add({
    activate(index) {
      active = index;
      marks.activate(index);
    },
    clear() {
      entry.repaint = undefined;
      marks.clear();
    },
  });
}

function rowsOfFile(contents: string): Row[] {
  return contents.split(/\r?\n/).map((text, index) => ({ side: "additions", line: index + 1, near: index + 1, text }));
}

/** All lines of the new text, with the removed lines in between. */
function rowsOfDiff({ hunks, additionLines, deletionLines }: FileDiffMetadata): Row[] {
  const removedBefore = new Map<number, Row[]>();
  for (const part of hunks.flatMap(({ hunkContent }) => hunkContent)) {
    if (part.type !== "change") continue;
    const { additionLineIndex: at, deletionLineIndex: first, deletions } = part;
    const near = Math.max(1, Math.min(at + 1, additionLines.length));
    const lines = deletionLines.slice(first, first + deletions);
    const rows = lines.map((text, index): Row => ({ side: "deletions", line: first + index + 1, near, text }));
    removedBefore.set(at, [...(removedBefore.get(at) ?? []), ...rows]);
  }
  return [...additionLines, ""].flatMap((text, index): Row[] => [
    ...(removedBefore.get(index) ?? []),
    { side: "additions", line: index + 1, near: index + 1, text },
  ]);
}

/** Marks the matches in a row. A match may consist of several elements with different colours. */
function markRow(marks: TextMarks, row: Element, spans: Span[]): void {
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  let start = 0;
  for (const node of nodes) {
    const { length } = node;
    const within = spans
      .map(({ from, to, index }) => ({ from: Math.max(0, from - start), to: Math.min(length, to - start), index }))
      .filter(({ from, to }) => from < to);
    marks.mark(node, within);
    start += length;
  }
}
