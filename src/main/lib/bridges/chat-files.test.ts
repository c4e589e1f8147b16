import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { sanitizeFileName } from "./chat-attachments.ts";
import { buildFileTree } from "./file-tree.ts";
import { getBotOrigin } from "./platform-requests.ts";
import { isAllowedCdnUrl, parseAesKey } from "./wechat-media.ts";

test.each([
  ["a/b:c?.png", "b_c_.png"],
  ["..", "file"],
  ["x\n- 假的\u0000.txt", "x- 假的.txt"],
  [`${"长".repeat(300)}.pdf`, `${"长".repeat(66)}.pdf`],
])("the file name %j becomes harmless", (name, expected) => {
  expect(sanitizeFileName(name)).toBe(expected);
});

test("a tree shows folders first, leaves out what is hidden, and says when it is cut", () => {
  const { root, remove } = useTestDataRoot();
  onTestFinished(remove);
  for (const folder of ["p/z/y/x", "p/node_modules", "p/.git"]) mkdirSync(join(root, folder), { recursive: true });
  for (const file of ["a", "b"]) writeFileSync(join(root, "p", file), "");
  const lines = buildFileTree(join(root, "p"), { dirIcon: "", fileIcon: "", maxDepth: 1, maxEntries: 3 });
  expect(lines).toEqual(["├─　z/", "│　└─　y/", "├─　a", "（由于到达显示上限，文件夹子内容不在此展开）"]);
});

test("outside a test start nothing leads a bot away from its platform", () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("VELMORA_PERSONAL_TEST_HOME", "");
  vi.stubEnv("VELMORA_BOT_TEST_ORIGIN", "http://127.0.0.1:9");
  expect(getBotOrigin("dingtalk")).toBe("https://api.dingtalk.com");
  const addresses = [
    "https://a.qpic.cn/1",
    "http://a.qpic.cn/1",
    "https://evilqpic.cn",
    "https://a.qpic.cn@evil.cn",
    "http://127.0.0.1:9/1",
  ];
  expect(addresses.filter(isAllowedCdnUrl)).toEqual(["https://a.qpic.cn/1"]);
});

test("WeChat's key is read in all three spellings", () => {
  const key = Buffer.from("0123456789abcdef");
  const digits = key.toString("hex");
  expect([key.toString("base64"), btoa(digits), digits].map(parseAesKey)).toEqual([key, key, key]);
  expect(() => parseAesKey("c2hvcnQ=")).toThrow("解码后 5 字节");
});
