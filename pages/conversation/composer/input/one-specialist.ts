// A message can only be sent to one specialist. If a second one is mentioned, the first one is removed from the text.
import type { Node } from "@tiptap/pm/model";
import type { EditorState, Transaction } from "@tiptap/pm/state";
import { MENTION } from "./mention-node.tsx";

/** Removes the earlier specialists after a change that has added one. */
export function keepOneSpecialist(
  changes: readonly Transaction[],
  before: EditorState,
  now: EditorState,
): Transaction | null {
  const chips = findSpecialists(now.doc);
  if (chips.length < 2 || !changes.some((change) => change.docChanged)) return null;
  const earlier = findSpecialists(before.doc).map((position) =>
    changes.reduce((moved, { mapping }) => mapping.map(moved, 1), position),
  );
  const kept = chips.findLast((position) => !earlier.includes(position)) ?? chips.at(-1);
  const removal = now.tr;
  for (const position of chips.reverse()) if (position !== kept) removal.delete(position, position + 1);
  return removal;
}

function findSpecialists(doc: Node): number[] {
  const positions: number[] = [];
  doc.descendants((node, position) => {
    if (node.type.name === MENTION && node.attrs.referenceType === "agent") positions.push(position);
  });
  return positions;
}
