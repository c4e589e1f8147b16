/** A piece of an answer as people read it, without Markdown's marks for headings, quotes, tables, bold text and code. */
export const withoutMarks = (text: string): string => text.replace(/\*\*|`|^#+ |^> ?|^[ |:-]+$|\|/gm, "");
