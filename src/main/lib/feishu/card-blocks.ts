// The texts and tool calls on a run's card, in the order in which they are shown. Lists are never changed in place.

/** The position of a block in the agent's message. */
export interface Place {
  uuid: string;
  index: number;
}

export interface CardText {
  kind: "text";
  content: string;
  /** True while the text is still being written. */
  streaming: boolean;
  place?: Place;
}

export interface CardToolCall {
  kind: "tool";
  id: string;
  name: string;
  input: unknown;
  status: "running" | "done" | "error";
  output?: string;
  place?: Place;
}

export type CardBlock = CardText | CardToolCall;

type Blocks = readonly CardBlock[];

function findText(blocks: Blocks, { uuid, index }: Place): number {
  return blocks.findLastIndex(({ kind, place }) => kind === "text" && place?.index === index && place.uuid === uuid);
}

export function textAt(blocks: Blocks, place: Place): string {
  return (blocks[findText(blocks, place)] as CardText | undefined)?.content ?? "";
}

export function setText(blocks: Blocks, place: Place, content: string, streaming: boolean): Blocks {
  const at = findText(blocks, place);
  const text: CardText = { kind: "text", content, streaming, place };
  return at < 0 ? insert(blocks, text) : blocks.with(at, text);
}

export function withoutText(blocks: Blocks, place: Place): Blocks {
  const at = findText(blocks, place);
  return at < 0 ? blocks : blocks.toSpliced(at, 1);
}

/** Adds text that has no position. */
export function appendText(blocks: Blocks, text: string): Blocks {
  const last = blocks.at(-1);
  if (last?.kind === "text" && last.streaming) return blocks.with(-1, { ...last, content: last.content + text });
  return [...blocks, { kind: "text", content: text, streaming: true }];
}

export function closeTexts(blocks: Blocks): Blocks {
  return blocks.map((block) => (block.kind === "text" && block.streaming ? { ...block, streaming: false } : block));
}

/** Keeps only the finished tool calls of a message that begins again. */
export function withoutUnfinished(blocks: Blocks, uuid: string): Blocks {
  return blocks.filter((block) => block.place?.uuid !== uuid || (block.kind === "tool" && block.status !== "running"));
}

/** A call may be reported up to three times, but is shown once. */
export function startTool(
  blocks: Blocks,
  { id, name, input }: Pick<CardToolCall, "id" | "name" | "input">,
  place: Place | undefined,
): Blocks {
  const known = changeTool(blocks, id, { name, input, ...(place && { place }) });
  return known ?? insert(closeTexts(blocks), { kind: "tool", id, name, input, status: "running", place });
}

export function completeTool(blocks: Blocks, id: string, status: "done" | "error", output: string): Blocks {
  return changeTool(blocks, id, { status, output }) ?? blocks;
}

function changeTool(blocks: Blocks, id: string, changes: Partial<CardToolCall>): Blocks | undefined {
  const at = blocks.findIndex((block) => block.kind === "tool" && block.id === id);
  return at < 0 ? undefined : blocks.with(at, { ...(blocks[at] as CardToolCall), ...changes });
}

/** Inserts a block by its index within its message. The first block of a message goes to the end. */
function insert(blocks: Blocks, block: CardBlock): Blocks {
  const { place } = block;
  if (!place) return [...blocks, block];
  const isSibling = (other: CardBlock) => other.place?.uuid === place.uuid;
  const later = blocks.findIndex((other) => isSibling(other) && other.place!.index > place.index);
  const afterSiblings = blocks.findLastIndex(isSibling) + 1 || blocks.length;
  return blocks.toSpliced(later >= 0 ? later : afterSiblings, 0, block);
}
