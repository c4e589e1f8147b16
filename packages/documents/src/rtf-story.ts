// One of the texts in an RTF file, such as the body or a footnote: its lines, and the rows of its tables.
import { type CellEdge, type EdgedRow, showEdgedRows } from "./edged-rows.ts";

/**
 * Stands for the tab after a cell until the text is complete. Other tabs at the ends of lines are removed, but these
 * keep the columns.
 */
const CELL_END = "\u0007";

export class RtfStory {
  #output = "";
  #isInTable = false;
  /** The text of the cell that is being read. */
  #cell = "";
  /** The texts of the row that is being read, and where its cells end. */
  #texts: string[] = [];
  #cells: CellEdge[] = [];
  #isAbove = false;
  /** The finished rows of the table that is being read. */
  readonly #rows: EdgedRow[] = [];

  add(text: string): void {
    if (this.#isInTable || this.#cell || this.#texts.length > 0) this.#cell += text;
    else {
      this.#endTable();
      this.#output += text;
    }
  }

  /** The places of the cells are described before each row, and often again at its end. */
  obey(word: string, number = 0): void {
    // Each paragraph states again whether it is in a table.
    if (word === "intbl" || word === "pard") this.#isInTable = word === "intbl";
    else if (word === "trowd") {
      this.#cells = [];
      if (this.#texts.length > 0) return;
      // A text after the last row ends the table.
      if (this.#cell) this.#endTable();
      this.#isInTable = true;
    } else if (word === "clvmrg") this.#isAbove = true;
    else if (word === "cellx") {
      this.#cells.push({ right: number, isAbove: this.#isAbove });
      this.#isAbove = false;
    } else if (word === "cell") this.#endCell();
    else if (word === "row") {
      if (this.#cell.trim()) this.#endCell();
      this.#rows.push({ texts: this.#texts, cells: this.#cells });
      this.#texts = [];
    }
  }

  #endCell(): void {
    this.#texts.push(this.#cell);
    this.#cell = "";
  }

  #endTable(): void {
    for (const row of showEdgedRows(this.#rows.splice(0))) this.#output += `${row.replaceAll("\t", CELL_END)}\n`;
    this.#output += this.#cell;
    this.#cell = "";
  }

  /** Returns the whole text. */
  end(): string {
    if (this.#texts.length > 0) this.obey("row");
    this.#endTable();
    return this.#output
      .replace(/[ \t]{2,}/g, " ")
      .replace(/[ \t]?\n[ \t]?/g, "\n")
      .replace(/\n{3,}/g, "\n\n")
      .replace(/^\s+/, "")
      .replaceAll(CELL_END, "\t")
      .trimEnd();
  }
}
