// Which comments somebody has ticked off as solved. Word stores this in another part, by the id of each comment's last
// paragraph.
import type { OfficeFile } from "../office-file.ts";

const LIST = "commentsExtended";

/** Returns the ids of these comments and of their answers. `comments` is the part that contains all comments. */
export function readSolvedComments(file: OfficeFile, comments: string): Set<string> {
  const part = file.relations(file.main).find(({ kind, target }) => kind === LIST && file.has(target))?.target;
  const entries = part ? (file.text(part).match(/<w15:commentEx\b[^>]*>/g) ?? []) : [];
  const fieldOf = (entry: string, name: string) => new RegExp(`\\bw15:${name}="([^"]*)"`).exec(entry)?.[1];
  const isDone = (entry: string) => /^(1|true|on)$/.test(fieldOf(entry, "done") ?? "");
  const solved = new Set(entries.filter(isDone).map((entry) => fieldOf(entry, "paraId")));
  for (const entry of entries) if (solved.has(fieldOf(entry, "paraIdParent"))) solved.add(fieldOf(entry, "paraId"));
  if (solved.size === 0) return new Set();
  // The text itself, since the ids of paragraphs are left out when a document is only read.
  const written = file.text(comments).matchAll(/<w:comment\b[^>]*\bw:id="([^"]*)".*?<\/w:comment>/gs);
  return new Set(
    Array.from(written).flatMap(([comment, id = ""]) => {
      const last = Array.from(comment.matchAll(/\bw14:paraId="([^"]*)"/g)).at(-1);
      return solved.has(last?.[1]) ? [id] : [];
    }),
  );
}
