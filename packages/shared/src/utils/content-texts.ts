/** What a message or a tool's result says in words: one text for each of its text blocks. */
export function contentTexts(content: string | readonly { type: string }[]): string[] {
  if (typeof content === "string") return [content];
  return content.flatMap((block) => (block?.type === "text" ? [(block as unknown as { text: string }).text] : []));
}
