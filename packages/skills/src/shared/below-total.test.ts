import { expect, test } from "vitest";
import { tellBelowTotal } from "./below-total.ts";

const OFFER = ["品名 单价 数量 金额", "地板 120 10 1,200元", "灯具 80 5 400元", "合计 - - 1,600元"];
const COSTS = ["项目 金额", "场地 3000", "餐饮 1200", "合计 4200"];
const MONTHS = ["月份 线上 合计", "1月 10 30", "2月 30 70", "合计 40 100"];

const cellsOf = (row: string) => row.split(" ").map((cell) => (cell === "-" ? "" : cell));
const tell = (rows: string[], added: string) => tellBelowTotal(rows, cellsOf, rows.length, cellsOf(added));

test.each([
  ["an item", OFFER, "窗帘 60 4 240元"],
  ["what may be both", COSTS, "押金 500"],
  ["a month, where a column is called like the total", MONTHS, "3月 50 110"],
  ["an item below a deposit and a note", [...OFFER, "已付定金 - - 500元", "备注 含安装 - -"], "窗帘 60 4 240元"],
  ["an item with another kind of size", ["品名 规格 金额", "地板 10kg 10", "合计 - 10"], "安装 上门 20"],
  ["an item with a remark", ["品名 金额 备注", "地板 10 -", "合计 10 -"], "窗帘 20 已付"],
  ["what was paid, as others are", ["名称 状态 金额", "甲 未付 10", "合计 - 10"], "乙 已付 20"],
])("a record below a total is told: %s", (_, rows, added) => {
  const total = rows.findIndex((row) => row.startsWith("合计")) + 1;
  expect(tell(rows, added)).toContain(
    `第 ${total} 行是合计，不含新行。新行是漏记的一项时，写 "after": ${total - 1} 重做`,
  );
});

test.each([
  ["a deposit", OFFER, "已付定金 - - 500元"],
  ["the fee for the transport", OFFER, "运费 - - 50元"],
  ["a deposit in a list of two columns", COSTS, "已付定金 1000"],
  ["an average", COSTS, "人均 105"],
  ["a rate with its unit", MONTHS, "完成率（%） 90 95"],
  ["a share by another name", MONTHS, "所占份额 40% 100%"],
  ["a signature", COSTS, "经办人：李雷 -"],
  ["a record below no total", COSTS.slice(0, 3), "交通 600"],
  ["the next part of a table", [...COSTS, "交通 600", "合计 600"], "打印 45"],
])("what belongs below a total isn't told: %s", (_, rows, added) => {
  expect(tell(rows, added)).toBe("");
});
