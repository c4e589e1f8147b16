// How the agent loop compares the old text of an edit with a file: without the blanks at the ends of lines, and with one
// sign for all kinds of quotes, dashes and wide punctuation.

export const plainSigns = (text: string): string =>
  text
    .normalize("NFKC")
    .replace(/[\u2018-\u201B]/g, "'")
    .replace(/[\u201C-\u201F]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, "-")
    .replace(/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, " ");

/** Has the same lines. */
export const plainText = (text: string): string =>
  plainSigns(text)
    .split("\n")
    .map((line) => line.trimEnd())
    .join("\n");
