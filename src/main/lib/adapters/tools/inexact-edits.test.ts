import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import iconv from "iconv-lite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { loadAgentLoop } from "../../agent-loop/agent-loop.ts";
import { buildBuiltinToolDefinitions } from "./builtin-tools.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "edits-"));
});
afterEach(() => rm(folder, { recursive: true }));

type Edit = [oldText: string, newText: string];

/** Returns the text after the edits, which are given with plain line ends. */
async function change(text: string, edits: Edit[], encoding = "utf-8"): Promise<string> {
  const file = join(folder, "a.txt");
  await writeFile(file, iconv.encode(text, encoding));
  const tool = buildBuiltinToolDefinitions(await loadAgentLoop(folder), folder).find(({ name }) => name === "edit")!;
  const input = { path: "a.txt", edits: edits.map(([oldText, newText]) => ({ oldText, newText })) };
  await tool.execute("", input, undefined, undefined, undefined as never);
  return iconv.decode(await readFile(file), encoding);
}

test.each(["utf-8", "gbk"])("several inexact edits of a file in %s change nothing else in it", async (encoding) => {
  const text = [
    'const a = "点“退出”会停止任务（可以恢复）";',
    "甲方：张三，乙方：李四；  ",
    "价格——另议……！",
    "（完）",
    "",
  ].join("\r\n");
  const edits: Edit[] = [
    ['"点"退出"会停止任务(可以恢复)"', '"点"退出"会暂停任务(可以恢复)"'],
    ["乙方:李四;\n价格--另议......!", "乙方:王五;\n付款:月底\n价格--另议......!"],
    ["（完）", "（全文完）"],
  ];
  const changed = text.replace("停止", "暂停").replace("李四；  ", "王五；  \r\n付款:月底").replace("完", "全文完");
  expect(await change(text, edits, encoding)).toBe(changed);
});

test.each<[text: string, ...edit: Edit, changed: string]>([
  ["说“甲”。", '"甲"', '"乙"和"甲"', '说"乙"和“甲”。'],
  ["说“甲”。", '"甲"', '"甲"和"乙"', '说“甲”和"乙"。'],
  ["一  \n“二”", '一\n"二"', '一\n新\n"二"', "一  \n新\n“二”"],
  ["“甲” 乙", '"甲" ', '"丙" ', "“丙” 乙"],
  ["“甲”乙", '"甲"', "", "乙"],
  ['"点“甲”停止"', '"点"甲"停止"', '"甲"', '"甲"'],
  ["电话：０１０－１２３４", "电话:010-1234", "电话:010-1243", "电话：０１０－1243"],
  ["“甲”８号", '"甲"8号', '"甲"18号', "“甲”18号"],
  ["点（可以停止）", "点(可以停止)", "点(可选)(可以停止)", "点(可选)（可以停止）"],
  ["# 如果失败：", "# 如果失败:", "if failed:", "if failed:"],
  ["# 超时以后（约三十秒）：", "# 超时以后(约三十秒):", "if waited(30):", "if waited(30):"],
  ['# 如果是"a"：', '# 如果是"a":', 'if x == "a":', 'if x == "a":'],
  ['// "a"：1 是默认值', '// "a":1 是默认值', '{"a":1}', '{"a":1}'],
  ["split(/[:：]/) // 冒号", "split(/[::]/) // 冒号", "split(/[::]/)", "split(/[:：]/)"],
  ["// 退出（可以恢复）", "// 退出(可以恢复)", "exit(1);", "exit(1);"],
  ["# 关闭（conn）", "# 关闭(conn)", "close(conn)", "close(conn)"],
  ["# 如果 ok：", "# 如果 ok:", "if ok:", "if ok:"],
  ['["甲"].join("，")', '["甲"].join(",")', '[a].join(",")', '[a].join("，")'],
  ["// 删除文件，可以恢复", "// 删除文件,可以恢复", "remove(path, access)", "remove(path, access)"],
  ['["点“确定”按钮"]', '["点"确定"按钮"]', '["已保存", "成功"]', '["已保存", "成功"]'],
  ["停止（当前）。", "停止(当前)。", '停止{f("当前")})。', '停止{f("当前")})。'],
  ["联系部门：", "联系部门:", "联系ACME:", "联系ACME："],
  ["各处换“35”：（暂缺）", '各处换"35":(暂缺)', '各处ACME"35":(2026)', "各处ACME“35”：（2026）"],
  ["时间：九点开会", "时间:九点开会", "时间 9:30开会", "时间 9:30开会"],
  ["表 1　金额", "表 1 金额", "const n1 = 金额", "const n1 = 金额"],
  ["　　甲方付款", "  甲方付款", "  A 公司付款", "　　A 公司付款"],
  ["“甲”“乙”", '"甲""乙"', '"丙""丁"', "“丙”“丁”"],
  ["don’t — “no”", 'don\'t - "no"', 'won\'t - "yes", he', "won’t — “yes”, he"],
  ["RUN npm install\n", "RUN npm install ", "RUN npm install --omit dev", "RUN npm install --omit dev\n"],
  ["标题：甲\n", "标题:甲  ", "标题:甲  \n副标题", "标题：甲\n副标题\n"],
])("%j, where %j becomes %j, is then %j", async (text, oldText, newText, changed) => {
  expect(await change(text, [[oldText, newText]])).toBe(changed);
});

test.each([
  ["“甲”，“甲”", '"甲"', "2 occurrences"],
  ["“甲”", '"乙"', "Could not find"],
  ["等…", "等.", "Could not find"],
  ["“等……”", '"等...', "Could not find"],
  ["点“退出”停止", '点"退出"停止', "exactly:\n点“退出”停止", 'stop("exit")'],
])("in %j, the old text %j is refused: %s", async (text, oldText, reason, newText = "新") => {
  await expect(change(text, [[oldText, newText]])).rejects.toThrow(reason);
  expect(await readFile(join(folder, "a.txt"), "utf8")).toBe(text);
});
