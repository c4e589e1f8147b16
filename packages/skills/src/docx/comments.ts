// Takes comments out of a document when they have been dealt with.
import type { OfficeFile } from "@velmora/documents/office-file.ts";
import { attribute, childElements, descendants, type Element, isElement, remove } from "@velmora/documents/xml.ts";

/** Deletes a comment with its answers. Returns how many were deleted: 0 if there is no such comment. */
export function deleteComment(file: OfficeFile, id: string): number {
  const part = file.relations(file.main).find(({ kind }) => kind === "comments")?.target;
  const comments = part && file.has(part) ? childElements(file.xml(part).documentElement, "w:comment") : [];
  const first = comments.find((comment) => attribute(comment, "w:id") === id);
  if (!first) return 0;

  // Newer programs store in another part which comment answers which.
  const lists = file.list(/^word\/comments\w+\.xml$/).map((list) => file.xml(list).documentElement!);
  const entries = lists.flatMap((list) => childElements(list));
  const name = idOf(first);
  const threads = new Set([
    name,
    ...entries.filter((entry) => own(entry, "paraIdParent") === name).map((entry) => own(entry, "paraId")),
  ]);
  threads.delete(undefined);
  const doomed = comments.filter((comment) => comment === first || threads.has(idOf(comment)));
  const times = entries.filter((entry) => threads.has(own(entry, "paraId"))).map((entry) => own(entry, "durableId"));
  for (const entry of entries) {
    if (threads.has(own(entry, "paraId")) || times.some((time) => time && time === own(entry, "durableId")))
      remove(entry);
  }

  const ids = new Set(doomed.map((comment) => attribute(comment, "w:id")));
  for (const comment of doomed) remove(comment);
  const body = file.xml(file.main).documentElement!;
  for (const mark of ["w:commentRangeStart", "w:commentRangeEnd", "w:commentReference"] as const) {
    for (const node of descendants(body, mark)) {
      if (!ids.has(attribute(node, "w:id"))) continue;
      const run = node.parentNode as Element;
      remove(node);
      if (isElement(run, "w:r") && childElements(run).every((rest) => isElement(rest, "w:rPr"))) remove(run);
    }
  }
  return doomed.length;
}

/** The id of the comment's last paragraph, by which other parts refer to the comment. */
function idOf(comment: Element): string | undefined {
  return own(descendants(comment, "w:p").at(-1), "paraId");
}

/** Reads an attribute whose XML namespace depends on the version of Word. */
function own(element: Element | undefined, name: string): string | undefined {
  return Array.from(element?.attributes ?? []).find((entry) => entry.name.replace(/^.*:/, "") === name)?.value;
}
