// Functions to write the sections. Texts are lists of lines, so that each rule can be found and changed separately.

export const lines = (...texts: string[]): string => texts.join("\n");

export const paragraphs = (...texts: string[]): string => texts.join("\n\n");

export const items = (...texts: string[]): string => texts.map((text) => `- ${text}`).join("\n");

export const numbered = (...texts: string[]): string => texts.map((text, index) => `${index + 1}. ${text}`).join("\n");

/** Items of a second level, after the item that they belong to. */
export const subItems = (...texts: string[]): string => texts.map((text) => `\n  - ${text}`).join("");
