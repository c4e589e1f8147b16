// SUMIFS and similar functions, and those for databases: they calculate something from the rows that meet conditions.
import { CellError } from "../../values.ts";
import { type Call, careful, caught, type Evaluator, type Result, type Rules } from "../call.ts";
import { readCriterion, textWanted } from "../criteria.ts";
import { deviation, largest, mean, product, smallest, sum, variance } from "../lists.ts";
import { Reference } from "../references.ts";
import { combine, FAULT, type Grid, type Scalar, spread, toNumber, toText } from "../values.ts";

/** Returns the positions of the cells that meet a condition. */
function hits({ cells, range }: Grid, wanted: Scalar, evaluator: Evaluator): readonly number[] {
  const name = range && `${range} ${typeof wanted} ${wanted instanceof CellError ? wanted.code : wanted}`;
  return evaluator.keep(name, () => {
    const fits = readCriterion(wanted);
    const text = textWanted(wanted);
    if (range && text !== undefined && isAskedOften(range, evaluator))
      return (placesOf(cells, range, evaluator).get(text) ?? []).filter((at) => fits(cells[at]!));
    const found: number[] = [];
    for (let at = 0; at < cells.length; at++) if (fits(cells[at]!)) found.push(at);
    return found;
  });
}

/**
 * Finding the places of all texts takes as long as looking for several. Running counts, such as "COUNTIF(A$2:A9,A9)", ask
 * for another range in each row.
 */
function isAskedOften(range: string, evaluator: Evaluator): boolean {
  const asked = evaluator.keep(`${range} asked`, () => ({ size: 1, times: 0 }));
  asked.times++;
  return asked.times > 10;
}

/** Where each text stands. Reports ask for many of them, one in each row. */
function placesOf(cells: Grid["cells"], range: string, evaluator: Evaluator) {
  return evaluator.keep(`${range} texts`, () => {
    const places = new Map<string, number[]>();
    for (const [at, cell] of cells.entries()) {
      if (typeof cell !== "string") continue;
      const text = cell.toLowerCase();
      const known = places.get(text);
      if (known) known.push(at);
      else places.set(text, [at]);
    }
    return places;
  });
}

/** Returns the positions that are in both lists. The lists must be sorted. */
function common(one: readonly number[], other: readonly number[]): readonly number[] {
  const both: number[] = [];
  let at = 0;
  for (const place of one) {
    while (other[at]! < place) at++;
    if (other[at] === place) both.push(place);
  }
  return both;
}

/**
 * Calls `rule` with the cells of the target for which all conditions are met. Without a target, it gets a 1 for each of
 * them. From the argument `from` on, the arguments are pairs of a range and its criterion.
 */
function where(call: Call, from: number, target: Result | undefined, rule: (cells: Scalar[]) => Scalar) {
  const { evaluator } = call;
  const count = Math.floor((call.size - from) / 2);
  const ranges = Array.from({ length: count }, (_, index) => call.grid(from + index * 2));
  const wanted = ranges.map((_, index) => call.value(from + index * 2 + 1));
  if (ranges.some(({ cells }) => cells.length !== ranges[0]!.cells.length)) return FAULT.value;
  const cells = target === undefined ? undefined : gridLike(evaluator, target, ranges[0]!, call.result(from)).cells;
  return spread(wanted, (...criteria) => {
    const found = criteria.map((one, index) => hits(ranges[index]!, one, evaluator)).reduce(common);
    return careful(() => rule(found.map((at) => (cells ? (cells[at] ?? null) : 1))))();
  });
}

/**
 * Returns as many cells of the target as the tested range has, as SUMIF does, even if the target was given with another
 * size.
 */
function gridLike(evaluator: Evaluator, target: Result, like: Grid, tested: Result): Grid {
  if (!(target instanceof Reference)) throw FAULT.value;
  const isSame = tested instanceof Reference && tested.rows === target.rows && tested.columns === target.columns;
  if (isSame) return evaluator.grid(target);
  const { sheet, top, left } = target;
  return evaluator.grid(
    new Reference(sheet, { top, left, bottom: top + like.rows - 1, right: left + like.columns - 1 }),
  );
}

function numbersOf(cells: readonly Scalar[]): number[] {
  const error = cells.find((cell) => cell instanceof CellError);
  if (error) throw error;
  return cells.filter((cell) => typeof cell === "number");
}

const ofNumbers = (rule: (numbers: number[]) => number) => (cells: Scalar[]) => rule(numbersOf(cells));

/** For functions with one condition. They calculate with the third argument or, without it, with the tested range. */
const single = (rule: (numbers: number[]) => number) => (call: Call) =>
  where(call, 0, call.result(call.has(2) ? 2 : 0), ofNumbers(rule));
/** For functions with several conditions. They calculate with the first argument. */
const several = (rule: (numbers: number[]) => number) => (call: Call) =>
  where(call, 1, call.result(0), ofNumbers(rule));

/**
 * For database functions. Their arguments are a table, the column to calculate with, and a range with column names and
 * conditions below them. A row of the table counts if it meets all conditions in one row of that range.
 */
function inDatabase(rule: (cells: Scalar[]) => Scalar) {
  return (call: Call): Scalar => {
    const [table, conditions] = [call.grid(0), call.grid(2)];
    const columnOf = (name: Scalar) => {
      const wanted = toText(name).toLowerCase();
      return table.row(0).cells.findIndex((cell) => toText(cell).toLowerCase() === wanted);
    };
    const field = call.has(1) ? call.single(1) : null;
    const column = typeof field === "number" ? field - 1 : field === null ? -1 : columnOf(field);
    if (field !== null && (column < 0 || column >= table.columns)) return FAULT.value;
    const ways = Array.from({ length: conditions.rows - 1 }, (_, row) =>
      conditions.row(row + 1).cells.flatMap((wanted, index) => {
        if (wanted === null) return [];
        // A text without an operator only has to be the beginning of the cell's text.
        const isText = typeof wanted === "string" && !/^[<=>]/.test(wanted);
        return [{ column: columnOf(conditions.cells[index]!), fits: readCriterion(isText ? `${wanted}*` : wanted) }];
      }),
    );
    const found: Scalar[] = [];
    for (let row = 1; row < table.rows; row++) {
      const { cells } = table.row(row);
      const isMeant = ways.some((way) => way.every(({ column: at, fits }) => at < 0 || fits(cells[at]!)));
      if (isMeant) found.push(column < 0 ? 1 : cells[column]!);
    }
    return rule(found);
  };
}

/** Also counts the empty cells at the end of a whole column, which aren't read with the range. */
function countWhere(call: Call) {
  const range = call.result(0);
  const read = call.grid(0).size;
  const unread = range instanceof Reference ? range.rows * range.columns - read : 0;
  const wanted = Array.from({ length: Math.floor(call.size / 2) }, (_, index) => call.value(index * 2 + 1));
  const ofEmpty = (...criteria: Scalar[]) => (criteria.every((one) => readCriterion(one)(null)) ? unread : 0);
  const counted = where(call, 0, undefined, (cells) => cells.length);
  return unread === 0
    ? counted
    : combine(counted, spread(wanted, ofEmpty), (one, other) => caught(() => toNumber(one) + toNumber(other)));
}

export const CONDITIONS: Rules = {
  COUNTIF: countWhere,
  COUNTIFS: countWhere,
  SUMIF: single(sum),
  AVERAGEIF: single(mean),
  SUMIFS: several(sum),
  AVERAGEIFS: several(mean),
  MAXIFS: several(largest),
  MINIFS: several(smallest),
  DSUM: inDatabase(ofNumbers(sum)),
  DPRODUCT: inDatabase(ofNumbers(product)),
  DAVERAGE: inDatabase(ofNumbers(mean)),
  DMAX: inDatabase(ofNumbers(largest)),
  DMIN: inDatabase(ofNumbers(smallest)),
  DSTDEV: inDatabase(ofNumbers((numbers) => deviation(numbers))),
  DSTDEVP: inDatabase(ofNumbers((numbers) => deviation(numbers, 0))),
  DVAR: inDatabase(ofNumbers((numbers) => variance(numbers))),
  DVARP: inDatabase(ofNumbers((numbers) => variance(numbers, 0))),
  DCOUNT: inDatabase((cells) => cells.filter((cell) => typeof cell === "number").length),
  DCOUNTA: inDatabase((cells) => cells.filter((cell) => cell !== null).length),
  DGET: inDatabase((cells) => (cells.length > 1 ? FAULT.number : (cells[0] ?? FAULT.value))),
};
