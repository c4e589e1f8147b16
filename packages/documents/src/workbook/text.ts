// The text of a workbook. Each sheet begins with its name, and has one line per row and a tab between columns, even if
// they are empty.
import type { OfficeContentNode } from "officeparser";

export async function workbookText(bytes: Uint8Array): Promise<string> {
  const { OfficeParser } = await import("officeparser");
  // Switched off, because documents may contain pictures from the network.
  const { content } = await OfficeParser.parseOffice(Buffer.from(bytes), { allowRemoteAssets: false });
  return content
    .filter(({ type }) => type === "sheet")
    .map(writeSheet)
    .join("\n\n");
}

function writeSheet({ metadata, children = [] }: OfficeContentNode): string {
  const { sheetName = "", hidden } = (metadata ?? {}) as { sheetName?: string; hidden?: boolean };
  // Besides rows, a sheet may contain charts and text boxes.
  const lines = children.map((child) => (child.type === "row" ? writeRow(child) : (child.text ?? "")));
  return [`## ${sheetName}${hidden ? "（已隐藏）" : ""}`, ...lines.filter((line) => line.trim() !== "")].join("\n");
}

function writeRow({ children = [] }: OfficeContentNode): string {
  const columns: string[] = [];
  for (const { text, metadata } of children) {
    const { col = columns.length } = (metadata ?? {}) as { col?: number };
    if (text) columns[col] = withoutTrace(text).replace(/[\t\r\n]+/g, " ");
  }
  return columns.join("\t");
}

/** Removes rounding errors of calculations, such as "5597.299999999999", which other programs don't show either. */
function withoutTrace(text: string): string {
  return /^-?\d+\.\d{9,}$/.test(text) ? String(Number(Number(text).toPrecision(15))) : text;
}
