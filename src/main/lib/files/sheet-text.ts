// The sheets of a workbook as text: each under its name, a line for a row, and a tab between columns, also empty ones.
import type { OfficeContentNode } from "officeparser";

export function writeSheets(sheets: readonly OfficeContentNode[]): string {
  return sheets.map(writeSheet).join("\n\n");
}

function writeSheet({ metadata, children = [] }: OfficeContentNode): string {
  const { sheetName = "" } = (metadata ?? {}) as { sheetName?: string };
  // Beside its rows a sheet may hold charts and text boxes.
  const lines = children.map((child) => (child.type === "row" ? writeRow(child) : (child.text ?? "")));
  return [`## ${sheetName}`, ...lines.filter((line) => line.trim() !== "")].join("\n");
}

function writeRow({ children = [] }: OfficeContentNode): string {
  const columns: string[] = [];
  for (const { text, metadata } of children) {
    const { col = columns.length } = (metadata ?? {}) as { col?: number };
    if (text) columns[col] = withoutTrace(text).replace(/[\t\r\n]+/g, " ");
  }
  return columns.join("\t");
}

/** What calculating leaves in the last digits, and no program shows: "5597.299999999999". */
function withoutTrace(text: string): string {
  return /^-?\d+\.\d{9,}$/.test(text) ? String(Number(Number(text).toPrecision(15))) : text;
}
