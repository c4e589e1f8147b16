// Who wrote the comments of a ".doc" file, and what each is about. The constants are defined by the file format.
import type { OldWordFile } from "./old-word-file.ts";

/** The places in the header that say where these lists are, and where the words of comments begin and end. */
const LISTS = { comments: 0xba, authors: 0x1ba, names: 0x1c2, starts: 0x1ea, ends: 0x1f2 };
const SIZES = { comment: 30, start: 4, name: 12, namesHead: 6 };

export interface OldComment {
  author?: string;
  /** The positions of the words in the text. */
  words?: [start: number, end: number];
}

export function readOldComments(file: OldWordFile): OldComment[] {
  const authors = readAuthors(file.list(LISTS.authors));
  const names = file.list(LISTS.names);
  const ends = file.entries(LISTS.ends, 0);
  const ranges = new Map(
    file.entries(LISTS.starts, SIZES.start).flatMap(({ place, more }, index) => {
      const at = SIZES.namesHead + index * SIZES.name + 4;
      const end = ends[more.readUInt16LE(0)];
      return at + 4 <= names.length && end ? [[names.readInt32LE(at), [place, end.place]] as const] : [];
    }),
  );
  return file.entries(LISTS.comments, SIZES.comment).map(({ more }) => ({
    author: authors[more.readUInt16LE(20)],
    words: ranges.get(more.readInt32LE(26)) as OldComment["words"],
  }));
}

function readAuthors(list: Buffer): string[] {
  const authors: string[] = [];
  for (let at = 0; at + 2 <= list.length; ) {
    const end = at + 2 + list.readUInt16LE(at) * 2;
    authors.push(list.toString("utf16le", at + 2, end));
    at = end;
  }
  return authors;
}
