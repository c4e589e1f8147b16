// The changes that an agent can ask for in a workbook.
import * as z from "zod/mini";
import { Problem } from "../shared/commands.ts";
import { readBytes, readText } from "../shared/files.ts";
import { position } from "../shared/operations.ts";
import { type Area, areaName, cellName, columnName, readArea, readCell } from "./addresses.ts";
import type { Cell } from "./cells.ts";
import { addChart } from "./chart.ts";
import { refreshCharts } from "./chart-values.ts";
import { parseCsv } from "./csv.ts";
import { shownFormula, storedFormula } from "./formulas.ts";
import { joinColumns, type OpenWorkbook, stackTables } from "./join.ts";
import { isMarkupTable, parseMarkupTable } from "./markup-table.ts";
import { Recalculation } from "./recalculation.ts";
import type { Sheet } from "./sheet.ts";
import { deleteSheet, formulasAround, hideSheet, insertRows, renameSheet } from "./structure.ts";
import { addSummary, CALCULATIONS, type Calculation, dressSummary } from "./summary.ts";
import { findTable } from "./table.ts";
import { dressTable, joinTable, makeRoom } from "./table-look.ts";
import { tidyTable } from "./tidy.ts";
import { CellError, isCutNumber, percentFormat, readDate, readNumber } from "./values.ts";
import { Workbook } from "./workbook.ts";

const text = z.string();
const scalar = z.union([text, z.number(), z.boolean(), z.null()]);
type Scalar = z.output<typeof scalar>;
const color = text.check(z.regex(/^#?[0-9a-f]{6}$/i));
const header = z.optional(position);

export const workbookOperation = z.discriminatedUnion("op", [
  z.strictObject({ op: z.literal("set"), sheet: text, cell: text, value: z.union([scalar, z.array(z.array(scalar))]) }),
  z.strictObject({
    op: z.literal("format"),
    sheet: text,
    range: text,
    numberFormat: z.optional(text),
    bold: z.optional(z.boolean()),
    italic: z.optional(z.boolean()),
    size: z.optional(z.number()),
    color: z.optional(color),
    fill: z.optional(color),
    border: z.optional(z.enum(["all", "bottom", "none"])),
    align: z.optional(z.enum(["left", "center", "right"])),
    wrap: z.optional(z.boolean()),
    width: z.optional(z.number()),
  }),
  z.strictObject({
    op: z.literal("addSheet"),
    name: text,
    rows: z.optional(z.array(z.array(scalar))),
    csv: z.optional(text),
    total: z.optional(z.boolean()),
  }),
  z.strictObject({ op: z.literal("dress"), sheet: text, range: z.optional(text), total: z.optional(z.boolean()) }),
  z.strictObject({
    op: z.literal("summary"),
    from: text,
    name: text,
    by: z.array(text).check(z.minLength(1)),
    across: z.optional(text),
    values: z
      .array(
        z.strictObject({ column: text, calc: z.enum(Object.keys(CALCULATIONS) as [Calculation, ...Calculation[]]) }),
      )
      .check(z.minLength(1)),
    header,
  }),
  z.strictObject({
    op: z.literal("tidy"),
    from: text,
    name: text,
    columns: z.optional(z.array(text)),
    unique: z.optional(z.array(text)),
    sort: z.optional(text),
    header,
  }),
  z.strictObject({
    op: z.literal("stack"),
    name: text,
    files: z.optional(z.array(text).check(z.minLength(1))),
    sheets: z.optional(z.array(text).check(z.minLength(1))),
    source: z.optional(text),
    header,
  }),
  z.strictObject({
    op: z.literal("join"),
    sheet: text,
    file: text,
    from: z.optional(text),
    on: text,
    columns: z.array(text).check(z.minLength(1)),
    header,
  }),
  z.strictObject({
    op: z.literal("insertRows"),
    sheet: text,
    before: position,
    count: z.optional(position),
    rows: z.optional(z.array(z.array(scalar)).check(z.minLength(1))),
  }),
  z.strictObject({ op: z.literal("renameSheet"), sheet: text, name: text }),
  z.strictObject({ op: z.literal("hideSheet"), sheet: text, hidden: z.optional(z.boolean()) }),
  z.strictObject({ op: z.literal("deleteSheet"), sheet: text, keepResults: z.optional(z.boolean()) }),
  z.strictObject({
    op: z.literal("chart"),
    from: text,
    type: z.enum(["column", "bar", "line", "pie"]),
    labels: text,
    values: z.array(text).check(z.minLength(1)),
    title: z.optional(text),
    sheet: z.optional(text),
    at: z.optional(text),
    header,
  }),
]);

export type WorkbookOperation = z.output<typeof workbookOperation>;

const KEEPS_VALUES: ReadonlySet<WorkbookOperation["op"]> = new Set(["chart", "format", "dress"]);

/** What has been left for later knows cells by their places, and is done before these. */
const MOVES_CELLS: ReadonlySet<WorkbookOperation["op"]> = new Set([
  "insertRows",
  "renameSheet",
  "deleteSheet",
  "stack",
  "join",
]);

/** Carries out the operations, calculates, and gives a line for each, then what the formulas say. */
export function changeWorkbook(
  workbook: Workbook,
  operations: readonly WorkbookOperation[],
  open: OpenWorkbook = (file) => new Workbook(readBytes(file)),
): string[] {
  let formulas: { sheet: Sheet; row: number; column: number }[] = [];
  const recalculation = new Recalculation(workbook);

  function setFormula(sheet: Sheet, row: number, column: number, formula: string): void {
    const cell = sheet.editCell(row, column);
    workbook.setValue(cell, undefined);
    cell.formula = storedFormula(formula);
    recalculation.write(cell);
    formulas.push({ sheet, row, column });
  }

  /** `look` is for a cell that has none of its own. */
  function put(sheet: Sheet, row: number, column: number, given: Scalar, look?: number): void {
    if (isCutNumber(given))
      throw new Problem(`${cellName(row, column)} 的号码超过 15 位，写成数字会丢掉末几位，请加引号写成文本。`);
    const cell = sheet.editCell(row, column);
    cell.style ??= look;
    if (typeof given === "string" && given.startsWith("=")) {
      setFormula(sheet, row, column, given.slice(1));
      return;
    }
    if (typeof given !== "string") {
      workbook.setValue(cell, given ?? undefined);
      // Dates are given as texts.
      if (cell.style === look && workbook.isDate(cell))
        cell.style = workbook.styles.change(look ?? 0, { numberFormat: "General" });
      return;
    }
    const days = readDate(given, workbook.from1904);
    const percentage = percentFormat(given);
    workbook.setValue(cell, days ?? (percentage ? readNumber(given) : given.replace(/^'/, "")));
    if (percentage) cell.style = workbook.styles.change(cell.style ?? 0, { numberFormat: percentage });
    if (days === undefined || workbook.isDate(cell)) return;
    const numberFormat = Number.isInteger(days) ? "yyyy-mm-dd" : "yyyy-mm-dd hh:mm";
    cell.style = workbook.styles.change(cell.style ?? 0, { numberFormat });
  }

  function putAll(
    sheet: Sheet,
    top: number,
    left: number,
    rows: readonly (readonly Scalar[])[],
    lookOf: (column: number) => number | undefined = () => undefined,
  ): Area {
    for (const [index, row] of rows.entries()) {
      for (const [at, value] of row.entries())
        if (value !== null) put(sheet, top + index, left + at, value, lookOf(left + at));
    }
    return areaFrom(top, left, rows);
  }

  function unprinted(sheet: Sheet, { top, left, bottom, right }: Area): string {
    const printed = workbook.printedAreas(sheet);
    const isInside = printed.some((name) => {
      const area = readArea(name, bottom);
      return area.top <= top && area.left <= left && area.bottom >= bottom && area.right >= right;
    });
    if (isInside || printed.length === 0) return "";
    return `。注意：这张表只打印 ${printed.join("、")}，写在外面的印不出来；要印，就写在里面，或先在里面 insertRows`;
  }

  /** An amount in quotes looks like a number, and is missing in every sum. */
  function textNumbers(sheet: Sheet, { top, left }: Area, rows: readonly (readonly Scalar[])[]): string {
    const amounts = new Map<number, boolean>();
    const isAmounts = (column: number) => {
      const known = amounts.get(column);
      if (known !== undefined) return known;
      const hasNumber = [...sheet.rows.values()].some(({ cells }) => {
        const cell = cells.get(column);
        return cell?.formula !== undefined || (typeof workbook.value(cell) === "number" && !workbook.isDate(cell));
      });
      amounts.set(column, hasNumber);
      return hasNumber;
    };
    const found = rows.flatMap((row, index) =>
      row.flatMap((given, at) => {
        const isNumber = typeof given === "string" && readNumber(given) !== undefined && !percentFormat(given);
        return isNumber && isAmounts(left + at) ? cellName(top + index, left + at) : [];
      }),
    );
    if (found.length === 0) return "";
    const places = `${found.slice(0, 5).join("、")}${found.length > 5 ? ` 等 ${found.length} 格` : ""}`;
    return `。注意：${places} 里的数字存成了文本，不会参与求和；金额和数量要写成 JSON 数字，编号以 ' 开头`;
  }

  function apply(operation: WorkbookOperation): string {
    switch (operation.op) {
      case "set": {
        const { sheet: name, cell, value } = operation;
        const { row, column } = readCell(cell);
        const sheet = workbook.sheet(name);
        // All new rows look like the data that stood there before, not like one another, and not like the title of a form.
        const titles = sheet.mergedAreas().map((name) => readArea(name, 1));
        const isTitle = (at: number) =>
          titles.some(({ top, left, bottom, right }) => row > top && row - 1 <= bottom && at >= left && at <= right);
        const lookOf = (at: number) => (isTitle(at) ? undefined : lookAbove(workbook, sheet, row, at));
        keepArraysWhole(sheet, areaFrom(row, column, Array.isArray(value) ? value : [[value]]));
        if (!Array.isArray(value)) {
          const area = areaFrom(row, column, [[value]]);
          put(sheet, row, column, value, lookOf(column));
          later.push(() => makeRoom(workbook, sheet, area));
          return `写入 ${name}!${cell}${unprinted(sheet, area)}${textNumbers(sheet, area, [[value]])}`;
        }
        if (!value.some(({ length }) => length > 0)) throw new Problem("value 里没有内容。");
        const isNew = sheet.cell(row, column) === undefined;
        const area = putAll(sheet, row, column, value, lookOf);
        if (isNew) later.push(() => joinTable(workbook, sheet, area));
        later.push(() => makeRoom(workbook, sheet, area));
        return `写入 ${name}!${areaName(area)}${unprinted(sheet, area)}${textNumbers(sheet, area, value)}`;
      }
      case "format": {
        const { op: _, sheet: name, range, width, ...look } = operation;
        const sheet = workbook.sheet(name);
        const area = readArea(range, sheet.used?.bottom ?? 1);
        const plain = (given: string | undefined) => given?.replace("#", "").toUpperCase();
        const isOverTable = look.align === "center" && isTitle(workbook, sheet, area);
        const align = isOverTable ? ("centerContinuous" as const) : look.align;
        const change = { ...look, align, color: plain(look.color), fill: plain(look.fill) };
        for (let column = area.left; column <= area.right; column++) {
          if (width !== undefined) sheet.setWidth(column, width);
          for (let row = area.top; row <= area.bottom && Object.keys(look).length > 0; row++) {
            const cell = sheet.editCell(row, column);
            cell.style = workbook.styles.change(cell.style ?? 0, change);
          }
        }
        return `设置 ${name}!${range} 的格式`;
      }
      case "addSheet": {
        const { name, rows = [], csv, total } = operation;
        const content = csv === undefined ? rows : csvRows(csv);
        const sheet = workbook.addSheet(name);
        if (content.length === 0) return `新建空工作表“${name}”`;
        const whole = putAll(sheet, 1, 1, content);
        // Foreign data may have a title above its names.
        const area = csv === undefined ? whole : tableArea(workbook, sheet);
        later.push(() => dressTable(workbook, sheet, area, total));
        return `新建工作表“${name}”：${content.length - (total ? 2 : 1)} 行数据${textNumbers(sheet, whole, content)}`;
      }
      case "dress": {
        const { sheet: name, range, total } = operation;
        const sheet = workbook.sheet(name);
        const area = range ? readArea(range, sheet.used?.bottom ?? 1) : tableArea(workbook, sheet);
        later.push(() => dressTable(workbook, sheet, area, total));
        return `统一 ${name}!${areaName(area)} 的表格样式`;
      }
      case "summary":
        later.push(() => dressSummary(workbook, operation.name));
        return addSummary(workbook, operation, setFormula);
      case "tidy":
        return tidyTable(workbook, operation);
      case "stack": {
        const { line, area } = stackTables(workbook, operation, open);
        later.push(() => dressTable(workbook, workbook.sheet(operation.name), area));
        return line;
      }
      case "join": {
        const { line, area } = joinColumns(workbook, operation, open);
        later.push(() => joinTable(workbook, workbook.sheet(operation.sheet), area));
        return line;
      }
      case "insertRows": {
        const { sheet: name, before, rows, count = rows?.length ?? 1 } = operation;
        const sheet = workbook.sheet(name);
        const left = sheet.used?.left ?? 1;
        const line = insertRows(workbook, sheet, before, count);
        for (const formula of formulas) if (formula.sheet === sheet && formula.row >= before) formula.row += count;
        if (!rows) return line;
        const filled = new Set<string>();
        for (const [column, formulaAt] of formulasAround(sheet, before, count))
          for (const [index, row] of rows.entries()) {
            if ((row[column - left] ?? null) !== null) continue;
            setFormula(sheet, before + index, column, shownFormula(formulaAt(before + index)));
            filled.add(columnName(column));
          }
        const area = putAll(sheet, before, left, rows);
        const formulasFilled = filled.size > 0 ? `。${[...filled].join("、")} 列的公式照上下行填好` : "";
        return `${line}${formulasFilled}${textNumbers(sheet, area, rows)}`;
      }
      case "renameSheet":
        return renameSheet(workbook, workbook.sheet(operation.sheet), operation.name);
      case "hideSheet":
        return hideSheet(workbook, workbook.sheet(operation.sheet), operation.hidden ?? true);
      case "deleteSheet": {
        const sheet = workbook.sheet(operation.sheet);
        const line = deleteSheet(workbook, sheet, operation.keepResults ?? false);
        formulas = formulas.filter((formula) => formula.sheet !== sheet);
        return line;
      }
      case "chart": {
        const { line, finish } = addChart(workbook, operation);
        later.push(finish);
        return line;
      }
    }
  }

  /** Looks depend on what the formulas give. */
  const later: (() => void)[] = [];
  /** Over a long table, each time takes minutes. */
  let isCalculated = false;
  const update = () => {
    if (!isCalculated) recalculation.calculate();
    isCalculated = true;
  };
  const finish = () => {
    update();
    for (const step of later.splice(0)) step();
  };
  const done = operations.map((operation, index) => {
    try {
      // What reads a table needs the results that its formulas have by now.
      // A look that is asked for comes on top of what its table gets by itself.
      if (MOVES_CELLS.has(operation.op) || operation.op === "format") finish();
      else if (
        index > 0 &&
        operation.op !== "join" &&
        "from" in operation &&
        workbook.sheet(operation.from).hasFormulas
      )
        update();
      isCalculated &&= KEEPS_VALUES.has(operation.op);
      return apply(operation);
    } catch (error) {
      if (!(error instanceof Problem)) throw error;
      throw new Problem(`第 ${index + 1} 个操作（${operation.op}）：${error.message} 什么都没有改动。`);
    }
  });
  finish();
  refreshCharts(workbook);
  return [...done, ...reportFormulas(workbook, formulas), ...recalculation.report()];
}

/** Whether the area is a row for one text alone, which is to stand in the middle of it. */
function isTitle(workbook: Workbook, sheet: Sheet, { top, left, bottom, right }: Area): boolean {
  if (top !== bottom || left === right) return false;
  const cells = [...(sheet.rows.get(top)?.cells ?? [])];
  return cells.every(([column, cell]) => column === left || workbook.text(cell) === "");
}

function areaFrom(top: number, left: number, rows: readonly (readonly unknown[])[]): Area {
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), 0);
  return { top, left, bottom: top + rows.length - 1, right: left + width - 1 };
}

/** Excel allows no change in a part of what an array formula fills, and would put its results back. */
function keepArraysWhole(sheet: Sheet, { top, left, bottom, right }: Area): void {
  for (const { cells } of sheet.rows.values()) {
    for (const { formulaDetails: { t: kind, ref = "" } = {} } of cells.values()) {
      if (kind !== "array" || !ref.includes(":")) continue;
      const array = readArea(ref, 1);
      const isApart = array.top > bottom || array.bottom < top || array.left > right || array.right < left;
      const hasFormula = top <= array.top && left <= array.left;
      if (!isApart && !hasFormula)
        throw new Problem(`${sheet.name}!${ref} 是一个数组公式的结果，只能从它的第一格起整块改写。`);
    }
  }
}

/** A new cell at the end of a column looks like the data above it, but not like the column's name. */
function lookAbove(workbook: Workbook, sheet: Sheet, row: number, column: number): number | undefined {
  const above = sheet.cell(row - 1, column);
  const isName = typeof workbook.value(above) === "string" && workbook.styles.isBold(above?.style);
  return isName ? undefined : above?.style;
}

function tableArea(workbook: Workbook, sheet: Sheet): Area {
  const { used } = sheet;
  return { ...used!, top: findTable(workbook, sheet).header };
}

function csvRows(file: string): Scalar[][] {
  const text = readText(file);
  const rows = isMarkupTable(text) ? parseMarkupTable(text) : parseCsv(text);
  return rows.map((row, index) =>
    row.map((text) => {
      if (index === 0 || !text.trim()) return text.trim() || null;
      if (readDate(text) !== undefined || percentFormat(text)) return text;
      // Whatever looks like a formula in foreign data is text.
      return readNumber(text) ?? `'${text}`;
    }),
  );
}

/** The first results, so that the agent can see whether they make sense, and every error. */
function reportFormulas(workbook: Workbook, formulas: { sheet: Sheet; row: number; column: number }[]): string[] {
  if (formulas.length === 0) return [];
  const results = formulas.map(({ sheet, row, column }) => {
    const cell = sheet.cell(row, column) as Cell;
    return { place: `${sheet.name}!${cellName(row, column)}`, value: workbook.value(cell), text: workbook.text(cell) };
  });
  const errors = results.filter(({ value }) => value instanceof CellError);
  const show = (list: typeof results) => list.map(({ place, text }) => `${place}=${text || "（空）"}`).join("，");
  return [
    `公式 ${formulas.length} 个，已计算：${show(results.slice(0, 12))}${results.length > 12 ? " ……" : ""}`,
    ...(errors.length > 0 ? [`其中 ${errors.length} 个出错，要修正：${show(errors.slice(0, 20))}`] : []),
  ];
}
