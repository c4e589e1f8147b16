import { expect, test } from "vitest";
import { leaveOutPlots } from "./notebook-text.ts";

const PLOT = "iVBORw0KGgo".repeat(500);
const TABLE = "<td>93%</td>\n".repeat(300);
/** As some programs write Chinese words, without a blank in a whole paragraph. */
const WORDS = "\\u7ed3\\u8bba\\uff0c".repeat(200);

const NOTEBOOK = {
  cells: [
    { source: ["print(1)\n", `![](data:image/png;base64,${PLOT})`], attachments: { "a.png": { "image/png": PLOT } } },
    { data: { "image/png": `${PLOT}\n`, "text/plain": ["<Figure>"] } },
    { data: { "application/vnd.plotly.v1+json": { data: [{ x: Array(3000).fill(0.5) }] } } },
    { data: { "text/html": [`<script>${TABLE}`], "text/plain": ["<pyecharts.HTML>"] } },
    { data: { "text/html": TABLE, "text/plain": ["0 93%"] } },
    { data: { "text/html": TABLE, "text/plain": ["<Styler at 0x7f>"] } },
  ],
};

test.each([
  ["line by line", JSON.stringify(NOTEBOOK, null, 1)],
  ["on Windows", JSON.stringify(NOTEBOOK, null, 2).replaceAll("\n", "\r\n")],
  ["in one line", JSON.stringify(NOTEBOOK)],
])("a notebook that was written %s is shown without its plots, and with all words", (_name, notebook) => {
  const left = "[数据，略]";
  expect(JSON.parse(leaveOutPlots(notebook))).toEqual({
    cells: [
      { source: ["print(1)\n", `![](data:image/png;base64,${left})`], attachments: { "a.png": { "image/png": left } } },
      { data: { "image/png": left, "text/plain": ["<Figure>"] } },
      { data: { "application/vnd.plotly.v1+json": left } },
      { data: { "text/html": left, "text/plain": ["<pyecharts.HTML>"] } },
      { data: { "text/html": left, "text/plain": ["0 93%"] } },
      // The only place where its numbers stand.
      { data: { "text/html": TABLE, "text/plain": ["<Styler at 0x7f>"] } },
    ],
  });
});

test("a long paragraph isn't taken for a picture", () => {
  expect(leaveOutPlots(`{\n "source": "${WORDS}"\n}`)).toContain(WORDS);
});
