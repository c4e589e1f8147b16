import { expect, test, vi } from "vitest";
import { packedZipOf, relations, workbookParts, zipOf } from "../../../../src/main/lib/files/test-documents.ts";
import { isDateFormat } from "./formats.ts";
import { workbookText } from "./text.ts";

/** A list of styles, one for each number format. */
function stylesOf(formats: readonly string[]): string {
  const codes = formats.map(
    (code, index) => `<numFmt numFmtId="${164 + index}" formatCode="${code.replaceAll('"', "&quot;")}"/>`,
  );
  const looks = formats.map((_, index) => `<xf numFmtId="${164 + index}"/>`);
  const xmlns = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
  return `<styleSheet xmlns="${xmlns}"><numFmts>${codes.join("")}</numFmts><cellXfs><xf/>${looks.join("")}</cellXfs></styleSheet>`;
}

test("numbers, dates and times are read as Excel shows them", async () => {
  const cases: [value: string, format: string, text: string][] = [
    // The cells are written in the same way as by Java programs.
    ["2.0260105123456E13", "General", "20260105123456"],
    ["3.0", "General", "3"],
    ["5597.299999999999", "General", "5597.3"],
    ["46380.0", 'yyyy"年"m"月"d"日" aaaa', "2026年12月24日 星期四"],
    ["46380", "[DBNum1]m月d日", "十二月二十四日"],
    ["0.3715", "h:mm", "8:54"],
    ["0.6042", '上午/下午h"时"mm"分"', "下午2时30分"],
    ["1.5", "[h]:mm", "36:00"],
    ["-0.010416666666666666", "[h]:mm", "-0:15"],
    ["-0.010416666666666666", "[h]:mm:ss;@", "-0:15:00"],
    ["-1.0625", "[h]:mm;[Red]([h]:mm)", "(25:30)"],
    ["80000", '0!.0,"万"', "8.0万"],
    ["0.256", "0.0%", "25.6%"],
    ["-1234.5", "_ * #,##0.00_ ;_ * -#,##0.00_ ", "-1,234.50"],
    ["1500", "[$€-40C]#,##0.00", "€1,500.00"],
  ];
  const rows = cases.map(([value], index) => `<row><c s="${index + 1}"><v>${value}</v></c></row>`);
  const parts = { ...workbookParts([rows.join("")]), "xl/styles.xml": stylesOf(cases.map(([, format]) => format)) };
  expect((await workbookText(zipOf(parts))).split("\n")).toEqual(["## 表1", ...cases.map(([, , text]) => text)]);
});

test("in a workbook that counts its days from 1904, amounts in red aren't changed", async () => {
  const row = '<row><c s="1"><v>44918</v></c><c s="2"><v>-123</v></c></row>';
  const parts = workbookParts([row], '<workbookPr date1904="1"/>');
  const file = zipOf({ ...parts, "xl/styles.xml": stylesOf(["yyyy/m/d", "0.00;[Red](0.00)"]) });
  expect(await workbookText(file)).toBe("## 表1\n2026/12/24\t(123.00)");
});

test("what is printed above and below the pages comes after the rows, without its codes", async () => {
  const parts = workbookParts(["<row><c><v>3</v></c></row>"]);
  const [sheet = ""] = Object.keys(parts).filter((name) => name.startsWith("xl/worksheets/0"));
  const heads =
    '<headerFooter><oddHeader>&amp;L&amp;"宋体,加粗"&amp;12内部&amp;R&amp;KFF0000机密&amp;&amp;急件</oddHeader><oddFooter>&amp;C第 &amp;P 页</oddFooter></headerFooter>';
  const content = parts[sheet as keyof typeof parts].replace("</sheetData>", `$&${heads}`);
  expect(await workbookText(zipOf({ ...parts, [sheet]: content }))).toBe(
    "## 表1\n3\n页眉：内部 / 机密&急件\n页脚：第 1 页",
  );
});

test("a workbook is read that names a drawing which isn't there", async () => {
  const parts = workbookParts(["<row><c><v>3</v></c></row>"]);
  const missing = { "xl/worksheets/_rels/0.xml.rels": relations(["drawing", "../drawings/1.xml"]) };
  expect(await workbookText(zipOf({ ...parts, ...missing }))).toBe("## 表1\n3");
});

test("a workbook whose parts are written in UTF-16 is read", async () => {
  const parts = Object.entries(workbookParts(['<row><c t="str"><v>货款</v></c></row>']));
  const wide = parts.map(([name, xml]) => [name, Buffer.from(`\uFEFF${xml}`, "utf16le")]);
  expect(await workbookText(zipOf(Object.fromEntries(wide)))).toBe("## 表1\n货款");
});

test("formulas are named after the rows, once for each column that they fill", async () => {
  const row = (number: number, formula: string) =>
    `<row r="${number}"><c r="A${number}"><v>2</v></c><c r="B${number}"><f>${formula}</f><v>4</v></c></row>`;
  const rows = [row(2, "A2*2"), row(3, "A3*2"), row(4, "SUM(B2:B3)")].join("");
  expect(await workbookText(zipOf(workbookParts([rows])))).toBe(
    "## 表1\n2\t4\n2\t4\n2\t4\n公式：B2 =A2*2（向下填充到 B3）；B4 =SUM(B2:B3)",
  );
});

/** Each cell with its formula, and the result of the day on which the workbook was saved. */
const savedRow = (...cells: [formula: string, stored: string | number, details?: string][]) =>
  `<row>${cells.map(([formula, stored, details = ""]) => `<c${typeof stored === "string" ? ' t="str"' : ""}>${formula && `<f${details}>${formula}</f>`}<v>${stored}</v></c>`).join("")}</row>`;

test("what depends on today is told as of today, and all else as Excel has stored it", async () => {
  // It was saved 33 days before.
  vi.setSystemTime(new Date(2027, 0, 4, 18));
  const names =
    '<definedNames><definedName name="今天">TODAY()</definedName><definedName name="下周">今天+7</definedName></definedNames>';
  const list = [
    savedRow(["TODAY()", 46358], ["NOW()", 46358.25], ["", "截止"]),
    savedRow(["", 46387], ["A2-TODAY()", 29], ['IF(B2&lt;0,"到期","有效")', "有效"], ["A2-今天", 29], ["下周-A2", -22]),
    // The second one only has a value in the file.
    savedRow(["A2*{1,1}-TODAY()", 29, ' t="array" ref="A3:B3"'], ["", 29]),
    // Only Excel knows its own functions, and nobody expects another lot. The last one notes when something was entered.
    savedRow(["MYFUNC(TODAY())", 7], ["[1]表!A1+A1", 8], ["RAND()", 0.5], ["IF(D4=&quot;&quot;,NOW(),D4)", 46300.5]),
    savedRow(["A2*2", 5], ["C4*2", 1], ["CELL(&quot;filename&quot;)&amp;A1", "表1"]),
    // An unknown array formula, and one with a single value.
    savedRow(
      ["FILTER(A2,A2&gt;TODAY())", 3, ' t="array" ref="A6:B6"'],
      ["", 2],
      ["SUM(B2,B2)", 58, ' t="array" ref="C6:D6"'],
      ["", 58],
    ),
  ];
  const other = [savedRow(["COUNTIF(表1!B2:B2,&quot;&lt;0&quot;)", 0], ["表1!A4", 7])];
  const text = await workbookText(zipOf(workbookParts([list.join(""), other.join("")], names)));
  vi.useRealTimers();
  expect(text.split("\n").filter((line) => !line.startsWith("公式"))).toEqual([
    "## 表1",
    "46391\t46391.75\t截止",
    "46387\t-4\t到期\t-4\t11",
    "-4\t-4",
    "7\t8\t0.5\t46300.5",
    "5\t1\t表1",
    "3\t2\t-8\t-8",
    "注意：有公式没有按今天重算（表太大，或只有 Excel 能算），结果是上次保存时的",
    "",
    "## 表2",
    "1\t7",
  ]);
});

test("a workbook that would take long to calculate keeps its results, and says so", async () => {
  const row = savedRow(["TODAY()", 46358]);
  const parts = workbookParts([`${row}<row><c t="str"><v>${"长".repeat(7_000_000)}</v></c></row>`]);
  const text = await workbookText(packedZipOf(parts));
  expect(text.slice(0, 20)).toContain("46358");
  expect(text.slice(-100)).toContain("没有按今天重算");
});

test.each([
  ["[$-804]aaaa;@", true],
  ['0"aaa"', false],
  ["General", false],
])("whether a number in the format %s is a day: %s", (format, isDay) => {
  expect(isDateFormat(format)).toBe(isDay);
});
