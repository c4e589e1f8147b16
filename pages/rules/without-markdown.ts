/**
 * A piece of an answer as people read it, without Markdown's marks for headings, quotes, tables, bold text, code and
 * links.
 */
export const withoutMarkdown = (text: string): string =>
  text.replace(/!?\[([^\]\n]*)\]\([^()\n]*\)/g, "$1").replace(/\*\*|`|^#+ |^> ?|^[ |:-]+$|\|/gm, "");
