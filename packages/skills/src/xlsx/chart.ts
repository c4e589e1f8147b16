// Charts in a workbook. They point at the cells of a table, so they follow the data and can be edited in Excel.
import { cellName, fixedArea, readCell } from "@velmora/documents/workbook/addresses.ts";
import { escapeXml } from "@velmora/documents/workbook/cells.ts";
import type { Sheet } from "@velmora/documents/workbook/sheet.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import {
  attribute,
  child,
  childElements,
  descendants,
  NAMESPACES,
  parseXml,
  setAttribute,
} from "@velmora/documents/xml.ts";
import type { ChartKind } from "../shared/chart-data.ts";
import { Problem } from "../shared/commands.ts";
import { CHART_COLORS } from "../shared/design.ts";
import { textWidth } from "../shared/text-width.ts";
import { type Column, columnCells, findColumn, findTable, type Table } from "./table.ts";

const TYPES = "application/vnd.openxmlformats-officedocument";
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
/** 16 by 9 centimetres. */
const SIZE = { cx: 5_760_000, cy: 3_240_000 };
/** The height for each horizontal bar, including the gap. */
const BAR_HEIGHT = 150_000;
/** With less height for each name, every second one would be left out. */
const NAME_HEIGHT = 200_000;
const ROW_HEIGHT = 171_000;
/** If a table has more rows, its chart isn't put below it but beside it. */
const LONGEST_ABOVE = 60;
/** Wider tables, in characters, would be too small on portrait paper. */
const WIDEST_UPRIGHT = 130;
/**
 * If the names below a chart are longer than this together, in Latin letters, they are printed at an angle and need
 * more space.
 */
const LABEL_ROOM = 80;
const GRID = '<c:spPr><a:ln w="9525"><a:solidFill><a:srgbClr val="D9DEE4"/></a:solidFill></a:ln></c:spPr>';

export interface ChartWish {
  from: string;
  type: ChartKind;
  /** The names of the columns with the labels and with the values. */
  labels: string;
  values: string[];
  title?: string;
  /** Where it is put: by default below its table. */
  sheet?: string;
  at?: string;
  header?: number;
}

/** `finish` writes the chart, once the cells have their last results and looks: viewers show the values kept in it. */
export function addChart(workbook: Workbook, wish: ChartWish): { line: string; finish(): void } {
  const table = findTable(workbook, workbook.sheet(wish.from), wish.header);
  const labels = findColumn(table, wish.labels);
  const values = wish.values.map((name) => findColumn(table, name));
  if (wish.type === "pie" && values.length > 1) throw new Problem("饼图只能有一列数字。");
  for (const column of values) {
    if (columnCells(table, column).some(({ cell }) => typeof workbook.value(cell) === "number")) continue;
    throw new Problem(`“${column.name}”列里没有数字。文本型的数字先用 tidy 转换。`);
  }
  const title = wish.title ?? values.map(({ name }) => name).join("、");
  const sheet = workbook.sheet(wish.sheet ?? wish.from);
  const part = workbook.file.add("xl/charts/chart", "xml", "", `${TYPES}.drawingml.chart+xml`);
  const names = columnCells(table, labels).map(({ cell }) => workbook.text(cell));
  const bars = names.length * Math.max(BAR_HEIGHT * values.length, NAME_HEIGHT);
  const height = wish.type === "bar" ? bars + 8 * BAR_HEIGHT : 0;
  const at = place(workbook, sheet, part, title, Math.max(SIZE.cy, height), wish.at);
  const isCrowded = wish.type === "column" && names.reduce((sum, name) => sum + textWidth(name) + 2, 0) > LABEL_ROOM;
  const draw = () => workbook.file.write(part, drawTable(workbook, wish, title));
  // Operations that follow look for references in it already.
  draw();
  return {
    line: [
      `图表“${title}”放在 ${sheet.name}!${at}，数据是 ${wish.from} 的第 ${table.first}–${table.last} 行`,
      ...(isCrowded ? [`“${labels.name}”的名称太长，柱子下面放不下，改用 bar`] : []),
    ].join("。注意："),
    finish() {
      if (!wish.at) turnPaper(sheet);
      draw();
    },
  };
}

function drawTable(workbook: Workbook, wish: ChartWish, title: string): string {
  const table = findTable(workbook, workbook.sheet(wish.from), wish.header);
  const labels = findColumn(table, wish.labels);
  const values = wish.values.map((name) => findColumn(table, name));
  const label = table.sheet.cell(table.first, labels.number);
  const dates = workbook.isDate(label) ? workbook.styles.numberFormat(label?.style) : undefined;
  const series = seriesXml(workbook, table, labels, values, wish.type);
  const numbers = values
    .flatMap((column) => columnCells(table, column).map(({ cell }) => workbook.value(cell)))
    .filter((value) => typeof value === "number");
  const isShare = workbook.styles.numberFormat(table.sheet.cell(table.first, values[0]!.number)?.style).includes("%");
  const scale: Scale = {
    fromZero: numbers.every((value) => value >= 0),
    format: isShare ? "0%" : numbers.some((value) => Math.abs(value) >= 1000) ? "#,##0" : undefined,
  };
  const hasLegend = wish.type === "pie" || values.length > 1;
  return chartXml(title, plotXml(wish.type, series.join(""), dates, scale), hasLegend);
}

/** With a chart beside it a table has become twice as wide; with one below it lying paper would cut the chart in two. */
function turnPaper(sheet: Sheet): void {
  const { bottom, left, right } = sheet.used ?? { bottom: 0, left: 1, right: 0 };
  const isBeside = bottom > LONGEST_ABOVE;
  const fits = attribute(child(sheet.root, "x:pageSetup"), "fitToHeight") === "0";
  let width = 0;
  for (let column = left; column <= right; column++) width += sheet.width(column);
  if (!fits || (!isBeside && width > WIDEST_UPRIGHT)) return;
  setAttribute(sheet.framePart("pageSetup"), "orientation", isBeside ? "landscape" : "portrait");
}

/** Below a table that can be seen at a glance, or else beside it; then below the other charts. */
function freePlace(sheet: Sheet, ends: readonly number[]): { row: number; column: number } {
  const { bottom, left, right } = sheet.used ?? { bottom: 0, left: 1, right: 0 };
  const isShort = bottom <= LONGEST_ABOVE;
  return { row: Math.max(isShort ? bottom + 2 : 2, ...ends), column: isShort ? left : right + 2 };
}

/** Into the sheet's one drawing, below what it holds already. Gives the cell of the upper left corner. */
function place(
  { file }: Workbook,
  sheet: Sheet,
  chart: string,
  title: string,
  height: number,
  wanted: string | undefined,
): string {
  const entry = sheet.framePart("drawing");
  let part = file.relation(sheet.part, attribute(entry, "r:id"))?.target;
  if (!part) {
    part = file.add(
      "xl/drawings/drawing",
      "xml",
      `${DECLARATION}<xdr:wsDr xmlns:xdr="${NAMESPACES.xdr}"/>`,
      `${TYPES}.drawing+xml`,
    );
    setAttribute(entry, "r:id", file.relate(sheet.part, "drawing", part));
  }
  const drawing = file.xml(part);
  const ends = childElements(drawing.documentElement).map((anchor) => {
    const row = (corner: "xdr:from" | "xdr:to") => Number(child(anchor, corner, "xdr:row")?.textContent ?? 0);
    const rows = Math.ceil(Number(attribute(child(anchor, "xdr:ext"), "cy") ?? 0) / ROW_HEIGHT);
    return child(anchor, "xdr:to") ? row("xdr:to") + 3 : row("xdr:from") + rows + 2;
  });
  const { row, column } = wanted ? readCell(wanted) : freePlace(sheet, ends);
  const id = 1 + Math.max(1, ...descendants(drawing, "xdr:cNvPr").map((shape) => Number(attribute(shape, "id"))));
  const anchor = `<xdr:oneCellAnchor ${namespaces("xdr", "a", "c", "r")}>
<xdr:from><xdr:col>${column - 1}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row - 1}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:from>
<xdr:ext cx="${SIZE.cx}" cy="${height}"/>
<xdr:graphicFrame macro="">
<xdr:nvGraphicFramePr><xdr:cNvPr id="${id}" name="图表 ${id}" descr="${escapeXml(title)}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr>
<xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>
<a:graphic><a:graphicData uri="${NAMESPACES.c}"><c:chart r:id="${file.relate(part, "chart", chart)}"/></a:graphicData></a:graphic>
</xdr:graphicFrame><xdr:clientData/></xdr:oneCellAnchor>`;
  drawing.documentElement!.appendChild(drawing.importNode(parseXml(anchor, part).documentElement!, true));
  return cellName(row, column);
}

function seriesXml(workbook: Workbook, table: Table, labels: Column, values: Column[], kind: ChartKind): string[] {
  const { sheet, header, first, last } = table;
  const reference = ({ number }: Column, top: number, bottom: number, isNumeric: boolean) => {
    const cells = Array.from({ length: bottom - top + 1 }, (_, index) => sheet.cell(top + index, number));
    const points = cells.map((cell, index) => {
      const value = isNumeric ? workbook.value(cell) : workbook.text(cell);
      return isNumeric && typeof value !== "number"
        ? ""
        : `<c:pt idx="${index}"><c:v>${escapeXml(String(value))}</c:v></c:pt>`;
    });
    const type = isNumeric ? "num" : "str";
    const format = isNumeric
      ? `<c:formatCode>${escapeXml(workbook.styles.numberFormat(cells[0]?.style) || "General")}</c:formatCode>`
      : "";
    const area = escapeXml(fixedArea(sheet.name, { top, bottom, left: number, right: number }));
    return `<c:${type}Ref><c:f>${area}</c:f><c:${type}Cache>${format}<c:ptCount val="${cells.length}"/>${points.join("")}</c:${type}Cache></c:${type}Ref>`;
  };
  const fill = (index: number) =>
    `<a:solidFill><a:srgbClr val="${CHART_COLORS[index % CHART_COLORS.length]}"/></a:solidFill>`;
  const look = (index: number) => {
    if (kind === "line") {
      const marker = `<c:marker><c:symbol val="circle"/><c:size val="5"/><c:spPr>${fill(index)}</c:spPr></c:marker>`;
      return `<c:spPr><a:ln w="28575">${fill(index)}</a:ln></c:spPr>${marker}`;
    }
    if (kind !== "pie") return `<c:spPr>${fill(index)}</c:spPr><c:invertIfNegative val="0"/>`;
    const pieces = columnCells(table, labels).slice(0, CHART_COLORS.length);
    const colors = pieces.map((_, piece) => `<c:dPt><c:idx val="${piece}"/><c:spPr>${fill(piece)}</c:spPr></c:dPt>`);
    const shown = ["LegendKey", "Val", "CatName", "SerName", "Percent", "BubbleSize"].map(
      (name) => `<c:show${name} val="${name === "Percent" ? 1 : 0}"/>`,
    );
    return `${colors.join("")}<c:dLbls><c:numFmt formatCode="0%" sourceLinked="0"/><c:dLblPos val="outEnd"/>${shown.join("")}</c:dLbls>`;
  };
  const categories = reference(labels, first, last, workbook.isDate(sheet.cell(first, labels.number)));
  return values.map(
    (column, index) =>
      `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx>${reference(column, header, header, false)}</c:tx>${look(index)}
<c:cat>${categories}</c:cat><c:val>${reference(column, first, last, true)}</c:val>${kind === "line" ? '<c:smooth val="0"/>' : ""}</c:ser>`,
  );
}

function chartXml(title: string, plot: string, hasLegend: boolean): string {
  return `${DECLARATION}<c:chartSpace ${namespaces("c", "a")}><c:roundedCorners val="0"/><c:chart>
<c:title><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:rPr lang="zh-CN" sz="1400" b="1"/><a:t>${escapeXml(title)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>
<c:autoTitleDeleted val="0"/><c:plotArea><c:layout/>${plot}</c:plotArea>
${hasLegend ? '<c:legend><c:legendPos val="b"/><c:overlay val="0"/></c:legend>' : ""}<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/>
</c:chart><c:spPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill></c:spPr></c:chartSpace>`;
}

/** The axis with the values. */
interface Scale {
  fromZero: boolean;
  /** The number format of the axis, if it isn't that of the cells. */
  format: string | undefined;
}

/** `dates` is the format of the categories when they are dates, which some programs would show as numbers. */
function plotXml(kind: ChartKind, series: string, dates: string | undefined, scale: Scale): string {
  if (kind === "pie") return `<c:pieChart><c:varyColors val="1"/>${series}<c:firstSliceAng val="0"/></c:pieChart>`;
  const isLying = kind === "bar";
  const ids = '<c:axId val="1"/><c:axId val="2"/>';
  const plot =
    kind === "line"
      ? `<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/>${series}<c:marker val="1"/>${ids}</c:lineChart>`
      : `<c:barChart><c:barDir val="${isLying ? "bar" : "col"}"/><c:grouping val="clustered"/><c:varyColors val="0"/>${series}<c:gapWidth val="60"/>${ids}</c:barChart>`;
  // Bars must start at 0, because people compare their lengths. By default, programs start near the smallest value.
  const least = scale.fromZero && kind !== "line" ? '<c:min val="0"/>' : "";
  const marks = (format?: string) =>
    `<c:numFmt formatCode="${escapeXml(format ?? "General")}" sourceLinked="${format ? 0 : 1}"/><c:majorTickMark val="none"/><c:minorTickMark val="none"/>`;
  // Horizontal bars are in the same order as the rows, from the top. The scale stays at the bottom.
  return `${plot}
<c:catAx><c:axId val="1"/><c:scaling><c:orientation val="${isLying ? "maxMin" : "minMax"}"/></c:scaling><c:delete val="0"/><c:axPos val="${isLying ? "l" : "b"}"/>
${marks(dates)}<c:tickLblPos val="low"/>${GRID}<c:crossAx val="2"/><c:crosses val="autoZero"/></c:catAx>
<c:valAx><c:axId val="2"/><c:scaling><c:orientation val="minMax"/>${least}</c:scaling><c:delete val="0"/><c:axPos val="${isLying ? "b" : "l"}"/><c:majorGridlines>${GRID}</c:majorGridlines>
${marks(scale.format)}<c:tickLblPos val="nextTo"/><c:spPr><a:ln><a:noFill/></a:ln></c:spPr><c:crossAx val="1"/><c:crosses val="${isLying ? "max" : "autoZero"}"/><c:crossBetween val="between"/></c:valAx>`;
}

function namespaces(...prefixes: (keyof typeof NAMESPACES)[]): string {
  return prefixes.map((prefix) => `xmlns:${prefix}="${NAMESPACES[prefix]}"`).join(" ");
}
