import { PDFDocument, type PDFPage } from "@cantoo/pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { parseDraft, plainText } from "../shared/draft.ts";
import { withPdf } from "./document.ts";
import { draftOf } from "./draft.ts";

/** Writes a text with its left side at `x`. */
type Write = (text: string, y: number, x?: number, size?: number) => void;

async function draft(...pages: ((write: Write, page: PDFPage, document: PDFDocument) => Promise<void> | void)[]) {
  const document = await PDFDocument.create();
  for (const fill of pages) {
    const page = document.addPage([595, 842]);
    await fill((text, y, x = 72, size = 12) => page.drawText(text, { x, y, size }), page, document);
  }
  const all = pages.map((_, index) => index + 1);
  let saved = 0;
  return withPdf(await document.save(), (pdf) =>
    draftOf(pdf, all, {
      save: async () => `${++saved}.png`,
      async draw(wanted, take) {
        for (const page of wanted) await take(page, Buffer.from(`page ${page}`));
      },
    }),
  );
}

const row = (write: Write, y: number, ...cells: string[]) => {
  for (const [column, cell] of cells.entries()) write(cell, y, 72 + column * 150);
};

test("a draft has whole paragraphs, headings, tables over pages and pictures, and names what each page repeats", async () => {
  const repeat = (write: Write, number: number) => {
    write("Annual report", 810);
    write(`- ${number} -`, 30, 290);
  };
  const { text, notes } = await draft(
    async (write, page, document) => {
      repeat(write, 1);
      write("Shops and their costs", 760, 72, 20);
      write("1.1 Costs", 730, 72, 16);
      write("The costs of all our shops have grown since the last year, as the rent of most", 700);
      write("neighbourhoods went up.", 684);
      const blue = sharp({ create: { width: 90, height: 70, channels: 3, background: "#00f" } }).png();
      page.drawImage(await document.embedPng(await blue.toBuffer()), { x: 72, y: 560, width: 238, height: 100 });
      write("Rent in the north", 520);
      row(write, 490, "Shop", "Rent", "Staff");
      row(write, 472, "Oslo", "1", "7");
      row(write, 454, "Bergen", "2", "8");
      write("1 In crowns.", 90, 72, 9);
    },
    (write) => {
      repeat(write, 2);
      row(write, 740, "Shop", "Rent", "Staff");
      row(write, 722, "Bodo", "3", "9");
      write("All shops of the north are open on Sundays, but for those in the old towns whose", 640);
      write("* By the law of 1983.", 90, 72, 9);
    },
    (write) => {
      repeat(write, 3);
      write("owners don't allow it.", 740);
    },
  );
  expect(text.trim().split("\n\n")).toEqual([
    "# Shops and their costs",
    "## 1.1 Costs",
    "The costs of all our shops have grown since the last year, as the rent of most neighbourhoods went up.",
    "![](1.png){width=50%}",
    "Rent in the north",
    "| Shop | Rent | Staff |\n| --- | --- | --- |\n| Oslo | 1 | 7 |\n| Bergen | 2 | 8 |\n| Bodo | 3 | 9 |",
    "1 In crowns.",
    "All shops of the north are open on Sundays, but for those in the old towns whose owners don't allow it.",
    "\\* By the law of 1983.",
  ]);
  expect(notes).toEqual(["页眉、页脚和页码没有放进草稿：Annual report；- 1 -"]);
});

test("tables with the same head stay apart where the next one has a small heading", async () => {
  const table = (write: Write, shop: string) => {
    write(`Table of ${shop}`, 740, 72, 9);
    row(write, 722, "Shop", "Rent", "Staff");
    row(write, 704, shop, "1", "7");
  };
  const { text } = await draft(
    (write) => {
      write("The shops of this town are open on all days of the week, but for the holidays.", 760);
      table(write, "Oslo");
    },
    (write) => table(write, "Bodo"),
  );
  expect(text.match(/Table of \w+|\| (Oslo|Bodo)/g)).toEqual(["Table of Oslo", "| Oslo", "Table of Bodo", "| Bodo"]);
});

test("signs of Markdown stay what they are", async () => {
  const lines = [
    ...[
      "* a",
      "- b",
      "+ c",
      "# d",
      "> e",
      "1. f",
      "2) g",
      "1999. 3. 9",
      "---",
      "===",
      "```",
      "| h | i |",
      "[j]: http://k.cn",
    ],
    ...["$5 and $x$", "[l](m), [^1] and ![n](o.png)", "C:\\new, \\\\nas, \\(p\\) and \\[q\\]", "<b>r</b> &lt; &amp;"],
    ...["**s** _t_ __u__ v_w_x ~~y~~ `z`", "http://a.cn/__b/*c* www.a.cn/_d_", "2*3*4 ____ 139****0172"],
  ];
  const { text } = await draft((write) => lines.forEach((line, index) => void write(line, 760 - index * 30)));
  expect(parseDraft(text, [], String).content.children.map(plainText)).toEqual(lines);
});

test("what only stands where headers and footers do isn't left out", async () => {
  const page = (title: string, account: string, last: string) => (write: Write) => {
    write(title, 780, 72, 24);
    row(write, 740, "Account", "Sum");
    row(write, 722, account, "100");
    write("Some words about the account.", 400);
    write(last, 60);
  };
  const { text, notes } = await draft(
    page("Results", "4012345001235", "7"),
    page("Results", "4012345001236", "42"),
    page("Results", "4012345001237", "Annex 1"),
  );
  expect(text.match(/Results|40123450012\d\d|^7$|^42$|^Annex 1$/gm)).toHaveLength(9);
  expect(notes).toEqual([]);
});

test("a block of signatures at the right makes no columns of a page", async () => {
  const lines = ["By: ________", "Name: Li", "Title: Chief", "Place: Wuxi", "Phone: 23", "Date: ______"];
  const { text } = await draft((write) => {
    write("Confidential", 810, 400);
    write("Page 1 of 1", 30, 280);
    for (const x of [72, 290]) lines.forEach((line, index) => void write(line, 700 - index * 16 - x / 2, x));
  });
  expect(text.trim().split("\n\n").slice(2)).toEqual([...lines, ...lines]);
});

test("fields below one another stay apart, also where they take the whole width", async () => {
  const lines = ["Buyer: a company for machines, tools and spare parts, with a long name that fills it", "Phone: 0512"];
  const { text } = await draft((write) => lines.forEach((line, index) => void write(line, 700 - index * 16)));
  expect(text).toBe(`${lines.join("\n\n")}\n`);
});

test("the title above a table is one, also where nothing else is on the page", async () => {
  const { text } = await draft((write) => {
    write("Members", 780, 72, 20);
    for (const y of [740, 722, 704]) row(write, y, "Li Wei", "1996", "Wuxi");
  });
  expect(text).toMatch(/^# Members\n\n\| Li Wei/);
});

test("a paragraph in larger letters is no heading", async () => {
  const { text } = await draft((write) => {
    for (const y of [780, 763, 746]) write("Words that introduce all that follows on this page, in letters", y, 72, 15);
    for (let y = 700; y > 500; y -= 16) write("Other words of this page, which are written in the usual letters.", y);
  });
  expect(text).toMatch(/^Words.* letters\n\nOther/);
});

test("pages without text come as pictures, and the others name what is drawn on them", async () => {
  const { text, notes } = await draft(
    (_, page) => page.drawRectangle({ x: 100, y: 500, width: 80, height: 60 }),
    () => {},
    (write, page) => {
      write("Sales", 700);
      for (const x of [100, 200, 300]) page.drawCircle({ x, y: 400, size: 30 });
    },
    async (write, page, document) => {
      const scan = sharp({ create: { width: 100, height: 141, channels: 3, background: "#fed" } }).png();
      page.drawImage(await document.embedPng(await scan.toBuffer()), { width: 595, height: 842 });
      write("Scanned with an app", 400);
    },
  );
  expect(text).toBe("![](2.png){width=100%}\n\nSales\n\nScanned with an app\n\n![](1.png){width=100%}\n");
  expect(notes).toEqual([
    "第 2 页是空白的",
    "第 3 页有画出来的图形，没有放进草稿，其中的字可能散在附近",
    "第 1 页没有能取出的文字，放的是整页的图片",
    "第 4 页的文字很少，放的是整页的图片",
  ]);
});
