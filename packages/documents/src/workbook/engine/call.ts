// A function in a formula with its arguments, as the function wants them: as they stand, as one value, or as a grid. And the
// tables in which functions are written down.
import type { parse } from "@cj-tech-master/excelts/formula";
import { CellError } from "../values.ts";
import type { Book, Place } from "./book.ts";
import { Reference, Union } from "./references.ts";
import { FAULT, Grid, type Scalar, spread, toNumber, toText } from "./values.ts";

export type Node = ReturnType<typeof parse>;
export type Result = Scalar | Grid | Reference | Union;

export interface Context extends Place {
  /** An array formula works through all cells of a range where others take the one beside them. */
  isArray: boolean;
}

type Sized = { readonly size: number } | { readonly length: number };

/** What the rules of functions may ask for. */
export interface Evaluator {
  readonly book: Book;
  evaluate(node: Node, context: Context): Result;
  /** Evaluates a formula that is given as a text. */
  evaluateText(formula: string, context: Context): Result;
  read(place: Place): Scalar;
  grid(reference: Reference): Grid;
  /** The one value that a formula takes of a range which it doesn't work through. */
  pick(reference: Reference, context: Context): Scalar;
  /** Says that a formula took one value where an array formula takes several. */
  takeOne(): void;
  /** Made once, as long as there is room for it. */
  keep<Kept extends Sized>(name: string | undefined, make: () => Kept): Kept;
}

/** The type of a missing argument, as in IF(A1,,0). */
const LEFT_OUT = 16;

export class Call {
  readonly evaluator: Evaluator;
  readonly context: Context;
  readonly #nodes: readonly Node[];

  constructor(evaluator: Evaluator, nodes: readonly Node[], context: Context) {
    this.evaluator = evaluator;
    this.context = context;
    this.#nodes = nodes;
  }

  get size(): number {
    return this.#nodes.length;
  }

  has(index: number): boolean {
    return index < this.size && Number(this.#nodes[index]!.type) !== LEFT_OUT;
  }

  /** Returns an argument as it is, so that a range stays one. */
  result(index: number): Result {
    return index < this.size ? this.evaluator.evaluate(this.#nodes[index]!, this.context) : null;
  }

  /** One value, or in array formulas as many as the range has. */
  value(index: number): Scalar | Grid {
    return this.#valueOf(this.result(index));
  }

  values(from = 0): (Scalar | Grid)[] {
    return this.#nodes.slice(from).map((_, index) => this.value(from + index));
  }

  /** One value; an error ends the call. */
  single(index: number): Scalar {
    const value = this.value(index);
    const first = value instanceof Grid ? (value.cells[0] ?? null) : value;
    if (first instanceof CellError) throw first;
    return first;
  }

  number(index: number, otherwise = 0): number {
    return this.has(index) ? toNumber(this.single(index)) : otherwise;
  }

  text(index: number, otherwise = ""): string {
    return this.has(index) ? toText(this.single(index)) : otherwise;
  }

  /** All values of a range or an array. */
  grid(index: number): Grid {
    return this.#gridOf(this.result(index));
  }

  /** The same, with each cell of the ranges in it worked through, as in an array formula. */
  array(index: number): Grid {
    return this.#gridOf(this.evaluator.evaluate(this.#nodes[index]!, { ...this.context, isArray: true }));
  }

  reference(index: number): Reference {
    const result = this.result(index);
    if (result instanceof Reference) return result;
    throw result instanceof CellError ? result : FAULT.value;
  }

  /** All cells and values from this argument on. */
  scalars(from = 0, to = this.size): Scalar[] {
    return this.#each(from, to).flatMap(({ cells }) => cells);
  }

  /** Returns the numbers that SUM would add up: texts in ranges don't count, but those in the formula do. */
  numbers(from = 0, to = this.size): number[] {
    const numbers: number[] = [];
    for (const { cells, isWritten } of this.#each(from, to)) {
      for (const cell of cells) {
        if (cell instanceof CellError) throw cell;
        if (typeof cell === "number") numbers.push(cell);
        else if (isWritten) numbers.push(toNumber(cell));
      }
    }
    return numbers;
  }

  /** Numbers, TRUE and FALSE, and whatever is written into the formula. */
  figures(): Scalar[] {
    return this.#each(0).flatMap(({ cells, isWritten }) =>
      cells.filter((cell) => isWritten || (typeof cell !== "string" && cell !== null)),
    );
  }

  /** For each place of the arguments from this one on. */
  spread(rule: (...values: Scalar[]) => Scalar, ...indexes: number[]): Scalar | Grid {
    const values = indexes.length > 0 ? indexes.map((index) => this.value(index)) : this.values();
    return spread(values, careful(rule));
  }

  #each(from: number, to = this.size): { cells: readonly Scalar[]; isWritten: boolean }[] {
    return this.#nodes.slice(from, to).flatMap((_, index) => {
      const result = this.result(from + index);
      if (result instanceof Union)
        return result.references.map((part) => ({ cells: this.evaluator.grid(part).cells, isWritten: false }));
      const isWritten = !(result instanceof Reference || result instanceof Grid);
      return [{ cells: this.#gridOf(result).cells, isWritten }];
    });
  }

  #valueOf(result: Result): Scalar | Grid {
    if (result instanceof Union) return FAULT.value;
    if (result instanceof Reference) {
      return this.context.isArray && !result.isCell
        ? this.evaluator.grid(result)
        : this.evaluator.pick(result, this.context);
    }
    return result instanceof Grid && result.cells.length === 1 ? result.cells[0]! : result;
  }

  #gridOf(result: Result): Grid {
    if (result instanceof Grid) return result;
    if (result instanceof Reference) return this.evaluator.grid(result);
    return new Grid(1, 1, [result instanceof Union ? FAULT.value : result]);
  }
}

export type Rule = (call: Call) => Result;
export type Rules = Record<string, Rule>;

/** An error among the values is the result, and so is one that the rule throws. */
export function careful(rule: (...values: Scalar[]) => Scalar): (...values: Scalar[]) => Scalar {
  return (...values) => {
    for (const value of values) if (value instanceof CellError) return value;
    return caught(() => finite(rule(...values)));
  };
}

/** The same for two values, without a step too many: long tables spend most of their time here. */
export function carefulPair(rule: (one: Scalar, other: Scalar) => Scalar): (one: Scalar, other: Scalar) => Scalar {
  return (one, other) => {
    if (one instanceof CellError) return one;
    if (other instanceof CellError) return other;
    try {
      return finite(rule(one, other));
    } catch (error) {
      return faultOf(error);
    }
  };
}

export function caught<Value>(work: () => Value): Value | CellError {
  try {
    return work();
  } catch (error) {
    return faultOf(error);
  }
}

function faultOf(error: unknown): CellError {
  if (error instanceof CellError) return error;
  throw error;
}

const rulesOf = <Entry>(table: Record<string, Entry>, make: (entry: Entry) => Rule): Rules =>
  Object.fromEntries(Object.entries(table).map(([name, entry]) => [name, make(entry)]));

/** Functions of single values. They are given only the arguments that the formula has. */
export function ofValues(table: Record<string, (...values: Scalar[]) => Scalar>): Rules {
  return rulesOf(table, (rule) => (call) => call.spread(rule));
}

export function ofNumbers(table: Record<string, (...numbers: number[]) => Scalar>): Rules {
  return ofValues(
    Object.fromEntries(
      Object.entries(table).map(([name, rule]) => [name, (...values) => rule(...values.map(toNumber))]),
    ),
  );
}

/** Functions of all numbers together. */
export function ofLists(table: Record<string, (numbers: number[]) => number>): Rules {
  return rulesOf(table, (rule) => (call) => rule(call.numbers()));
}

export function finite(result: Scalar): Scalar {
  return typeof result === "number" && !Number.isFinite(result) ? FAULT.number : result;
}
