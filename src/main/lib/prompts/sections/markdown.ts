// The pieces from which the sections are written. Texts are kept as lists of lines, so that each rule can be read, found and
// changed on its own.

export const lines = (...texts: string[]): string => texts.join("\n");

export const paragraphs = (...texts: string[]): string => texts.join("\n\n");

export const items = (...texts: string[]): string => texts.map((text) => `- ${text}`).join("\n");

export const numbered = (...texts: string[]): string => texts.map((text, index) => `${index + 1}. ${text}`).join("\n");

/** Items below the item before them. */
export const subItems = (...texts: string[]): string => texts.map((text) => `\n  - ${text}`).join("");
