// Works out formulas. Each cell, range and condition is looked at once, however many formulas ask for it.
import { createHash } from "node:crypto";
import { parse } from "@cj-tech-master/excelts/formula";
import { cellName, LAST_COLUMN, readArea } from "../addresses.ts";
import { hasResult } from "../cell-value.ts";
import type { Cell } from "../cells.ts";
import { namesOtherFile } from "../formula-text.ts";
import type { Book, Place } from "./book.ts";
import { type Context, caught, type Evaluator, type Node, type Result, type Rules } from "./call.ts";
import { evaluateNode, parseFormula, readTokens } from "./formula-tree.ts";
import { functionsOf } from "./functions.ts";
import { Reference, Union } from "./references.ts";
import { FAULT, Grid, type Scalar, Unsupported } from "./values.ts";

/** The largest number of cells that are kept, which takes about 80 MB. */
const MOST_KEPT = 10_000_000;
/** Formulas that wait for one another at the same time. The stack has room for some more. */
const DEEPEST = 100;

/** What a formula gives that nobody here can work out. `inputs` differ when a cell does that it looks at. */
export class Unknown {
  readonly inputs: string;

  constructor(inputs: string) {
    this.inputs = inputs;
  }
}

/** Ends the work on a formula whose inputs take too many steps: they are worked out first. */
class TooDeep {
  readonly place: Place;

  constructor(place: Place) {
    this.place = place;
  }
}

export interface Wishes {
  /** Formulas take the stored results of others. */
  fromStored?: boolean;
  /** Decides what is finally stored for a cell. */
  settle?(cell: Cell, result: Scalar | Unknown, isCircular: boolean, place: Place): Scalar | Unknown;
  /** Whether a formula is new. It may have to be an array formula to work. */
  isNew?(cell: Cell): boolean;
}

export class Calculation implements Evaluator {
  readonly book: Book;
  readonly #wishes: Wishes;
  readonly #functions: Rules;
  readonly #results = new Map<Cell, Scalar | Unknown>();
  readonly #waiting = new Set<Cell>();
  readonly #circular = new Set<Cell>();
  readonly #columns = new Map<number, Scalar[]>();
  readonly #kept = new Map<string, unknown>();
  readonly #trees = new Map<string, Node>();
  /** The cells that array formulas fill, by their places, and what they get. */
  readonly #filled = new Map<string, Place>();
  readonly #arrays = new Map<Cell, Grid | Unknown>();
  /** Counts how often a single value of a range was used. */
  #picks = 0;
  #room = MOST_KEPT;

  constructor(book: Book, wishes: Wishes = {}) {
    this.book = book;
    this.#wishes = wishes;
    this.#functions = functionsOf(book.workbook.from1904);
    for (const [sheet, { rows }] of book.workbook.sheets.entries()) {
      for (const [row, { cells }] of rows) {
        for (const [column, cell] of cells) {
          const area = cell.formulaDetails && arrayArea(cell);
          if (area) this.#fill(area, { sheet, row, column });
        }
      }
    }
  }

  #fill({ top, left, bottom, right }: Reference, owner: Place): void {
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        if (row !== owner.row || column !== owner.column)
          this.#filled.set(placeKey({ sheet: owner.sheet, row, column }), owner);
      }
    }
  }

  /** The formula that gives a cell its value: its own, or that of an array which reaches into it. */
  formulaOf(place: Place): string | undefined {
    const owner = this.#filled.size > 0 && this.#filled.get(placeKey(place));
    return this.book.cell(owner || place)?.formula || undefined;
  }

  /** What a cell gives. Where that needs long chains of others, these are worked out from their beginning. */
  result(place: Place): Scalar | Unknown {
    const chain = [place];
    for (;;) {
      try {
        const result = this.#resultOf(chain.at(-1)!);
        chain.pop();
        if (chain.length === 0) return result;
      } catch (error) {
        if (!(error instanceof TooDeep)) throw error;
        this.#waiting.clear();
        const next = error.place;
        // In a long circle, the search returns to its beginning.
        if (chain.some((waiting) => placeKey(waiting) === placeKey(next))) {
          const cell = this.book.cell(next)!;
          this.#results.set(cell, this.book.stored(cell) ?? 0);
        } else chain.push(next);
      }
    }
  }

  #resultOf(place: Place): Scalar | Unknown {
    const cell = this.book.cell(place);
    const owner = this.#filled.size > 0 && this.#filled.get(placeKey(place));
    if (owner) return this.#resultInArray(place, cell, owner);
    if (!cell?.formula) return this.book.stored(cell);
    const known = this.#results.get(cell);
    if (known !== undefined) return known;
    if (this.#waiting.has(cell)) {
      // Whatever has been asked for since then needs its own result.
      const waiting = [...this.#waiting];
      for (const one of waiting.slice(waiting.indexOf(cell))) this.#circular.add(one);
      return this.book.stored(cell) ?? 0;
    }
    if (this.#waiting.size >= DEEPEST) throw new TooDeep(place);
    this.#waiting.add(cell);
    const result = this.#workOut(cell, place);
    const settled = this.#wishes.settle?.(cell, result, this.#circular.has(cell), place) ?? result;
    this.#waiting.delete(cell);
    this.#results.set(cell, settled);
    return settled;
  }

  #resultInArray(place: Place, cell: Cell | undefined, owner: Place): Scalar | Unknown {
    const known = cell && this.#results.get(cell);
    if (known !== undefined) return known;
    const first = this.#resultOf(owner);
    const all = this.#arrays.get(this.book.cell(owner)!) ?? first;
    const own = all instanceof Grid ? (all.at(place.row - owner.row, place.column - owner.column) ?? 0) : all;
    if (!cell) return own;
    const settled = this.#wishes.settle?.(cell, own, false, place) ?? own;
    this.#results.set(cell, settled);
    return settled;
  }

  #workOut(cell: Cell, place: Place): Scalar | Unknown {
    const formula = cell.formula!;
    const isArray = cell.formulaDetails?.t === "array";
    const before = this.#picks;
    try {
      const result = this.#only(this.evaluateText(formula, { ...place, isArray }), { ...place, isArray }, cell);
      if (isArray || this.#picks === before || !this.#wishes.isNew?.(cell)) return result;
      const whole = this.evaluateText(formula, { ...place, isArray: true });
      const grid = whole instanceof Reference ? this.grid(whole) : whole;
      const single = grid instanceof Grid && grid.size === 1 ? grid.cells[0]! : grid;
      if (single instanceof Grid || single instanceof Union) return result;
      // Typed into Excel, it would be an array formula.
      if (single !== result) cell.formulaDetails = { t: "array", ref: cellName(place.row, place.column) };
      return single;
    } catch (error) {
      if (error instanceof TooDeep) throw error;
      const unknown = new Unknown(this.#inputsOf(formula, place));
      // What is finally stored for its first cell says nothing about the others.
      if (isArray) this.#arrays.set(cell, unknown);
      return unknown;
    }
  }

  /** What the cell itself shows of a result. */
  #only(result: Result, context: Context, cell: Cell): Scalar {
    if (result instanceof Union) return FAULT.value;
    if (result instanceof Reference && !context.isArray) return this.pick(result, context) ?? 0;
    const grid = result instanceof Reference ? this.grid(result) : result;
    const first = grid instanceof Grid ? grid.cells[0] : grid;
    // All cells of an array formula get a single value.
    if (context.isArray) this.#arrays.set(cell, grid instanceof Grid ? grid : new Grid(1, 1, [grid]));
    return first ?? 0;
  }

  /** Returns a hash of all values to which the formula refers. */
  #inputsOf(formula: string, place: Place): string {
    const hash = createHash("sha1");
    const tokens = readTokens(formula);
    for (const [index, token] of tokens.entries()) {
      const before = tokens[index - 1];
      const parts = before && "sheetName" in before ? [before, token] : [token];
      const cells = attempt(() => {
        const result = this.evaluate(parse(parts), { ...place, isArray: true });
        return result instanceof Reference ? this.grid(result) : undefined;
      });
      // With their places, as a whole column grows with its sheet.
      for (const [at, cell] of cells?.cells.entries() ?? [])
        if (cell !== null) hash.update(JSON.stringify([Math.floor(at / cells!.columns), at % cells!.columns, cell]));
    }
    return hash.digest("hex");
  }

  /** What is known of a column, by its rows. */
  #column(sheet: number, column: number): Scalar[] {
    const key = sheet * (LAST_COLUMN + 1) + column;
    const known = this.#columns.get(key) ?? [];
    this.#columns.set(key, known);
    return known;
  }

  #readColumn(sheet: number, column: number, top: number, bottom: number): Scalar[] {
    const known = this.#column(sheet, column);
    const notKept: [row: number, value: Scalar][] = [];
    for (let row = top; row <= bottom; row++) {
      if (known[row] !== undefined) continue;
      const value = this.read({ sheet, row, column });
      if (known[row] === undefined) notKept.push([row, value]);
    }
    const cells = known.slice(top, bottom + 1);
    for (const [row, value] of notKept) cells[row - top] = value;
    return cells;
  }

  read(place: Place): Scalar {
    const column = this.#column(place.sheet, place.column);
    const known = column[place.row];
    if (known !== undefined) return known;
    const cell = this.book.cell(place);
    const isStored = this.#wishes.fromStored && (!cell?.formula || hasResult(cell));
    const result = isStored ? this.book.stored(cell) : this.#resultOf(place);
    if (result instanceof Unknown) throw new Unsupported();
    // The result of a formula in a circle isn't final yet.
    if (!(cell && this.#waiting.has(cell))) column[place.row] = result;
    return result;
  }

  grid(reference: Reference): Grid {
    const { sheet } = reference;
    const { top, left, bottom, right } = this.book.trim(reference);
    const range = [sheet, top, left, bottom, right].join();
    return this.keep(range, () => {
      const rows = bottom - top + 1;
      const columns = Array.from({ length: right - left + 1 }, (_, at) =>
        this.#readColumn(sheet, left + at, top, bottom),
      );
      if (columns.length === 1) return new Grid(rows, 1, columns[0]!, range);
      const cells = Array.from({ length: rows * columns.length }, (_, at) => {
        const row = Math.floor(at / columns.length);
        return columns[at - row * columns.length]![row]!;
      });
      return new Grid(rows, columns.length, cells, range);
    });
  }

  pick(reference: Reference, { row, column }: Place): Scalar {
    const { sheet, top, left, bottom, right, isCell } = reference;
    if (isCell) return this.read({ sheet, row: top, column: left });
    this.takeOne();
    if (left === right && row >= top && row <= bottom) return this.read({ sheet, row, column: left });
    if (top === bottom && column >= left && column <= right) return this.read({ sheet, row: top, column });
    return FAULT.value;
  }

  takeOne(): void {
    this.#picks++;
  }

  keep<Kept extends { readonly size: number } | { readonly length: number }>(
    name: string | undefined,
    make: () => Kept,
  ): Kept {
    if (name === undefined) return make();
    const known = this.#kept.get(name);
    if (known) return known as Kept;
    const made = make();
    const size = "size" in made ? made.size : made.length;
    // Running totals ask for another range in each row, and would fill the memory.
    if (this.#room < size) {
      this.#kept.clear();
      this.#room = MOST_KEPT;
    }
    this.#room -= size;
    this.#kept.set(name, made);
    return made;
  }

  evaluateText(formula: string, context: Context): Result {
    let tree = this.#trees.get(formula);
    if (!tree) {
      // The parser takes "[1]Sheet!A1", a cell of another file, for one of this file.
      if (namesOtherFile(formula)) throw new Unsupported(formula);
      tree = parseFormula(formula);
      this.#trees.set(formula, tree);
    }
    return this.evaluate(tree, context);
  }

  evaluate(node: Node, context: Context): Result {
    return caught(() => evaluateNode(node, context, this, this.#functions));
  }
}

/** The cells that an array formula fills, if there are several. */
function arrayArea({ formulaDetails }: Cell): Reference | undefined {
  const { t: kind, ref = "" } = formulaDetails ?? {};
  return kind === "array" && ref.includes(":") ? new Reference(0, readArea(ref, 1)) : undefined;
}

const placeKey = ({ sheet, row, column }: Place) => `${sheet}!${row},${column}`;

function attempt<Value>(work: () => Value): Value | undefined {
  try {
    return work();
  } catch (error) {
    if (error instanceof TooDeep) throw error;
    // What can't be worked out says nothing about the inputs.
    return undefined;
  }
}
