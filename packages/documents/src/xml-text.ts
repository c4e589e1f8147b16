/** Copied text may hold control characters. XML can't, and Office calls a file damaged that has one. */
export function dropForbidden(text: string): string {
  return text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, "");
}

const ENTITIES: Partial<Record<string, string>> = { lt: "<", gt: ">", quot: '"', apos: "'", amp: "&", nbsp: "\u00a0" };

/** The text that markup stands for. Python writes Chinese letters as "&#23458;". */
export function readEntities(markup: string): string {
  return markup.replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (all, decimal?: string, hex?: string, name = "") => {
    const code = decimal ? Number(decimal) : hex ? Number.parseInt(hex, 16) : undefined;
    return code === undefined || code > 0x10ffff ? (ENTITIES[name] ?? all) : String.fromCodePoint(code);
  });
}
