import { expect, test } from "vitest";
import { parseSkillFrontmatter, splitSkillFile } from "./skill-front-matter.ts";

const read = (text: string) => {
  const { slug: _, enabled: __, ...fields } = parseSkillFrontmatter(text, "pdf", true);
  return fields;
};
const block = (...lines: string[]) => ["---", ...lines, "---", "", "# Body"].join("\n");

test.each<[string, string, object]>([
  ["no block", "# Title\n---\nname: x\n---\n", { name: "pdf" }],
  ["an empty block", "---\n\n---\nname: x\n", { name: "pdf" }],
  [
    "a byte-order mark and Windows line ends",
    "\uFEFF---\r\nname: PDF\r\nicon: 📄\r\n---\r\n",
    { name: "PDF", icon: "📄" },
  ],
  ["an end of three points", "---\nname: PDF\n...\n# Body\n---\n", { name: "PDF" }],
  ["quotes around a value", block(`name: "PDF 工具'`, `version: '1.2.0'`), { name: "PDF 工具", version: "1.2.0" }],
  [
    "quotes in a value",
    block(`name: "做"月报"时用"`, 'description: 用户说 "做表"'),
    { name: `做"月报"时用`, description: '用户说 "做表"' },
  ],
  [
    "quotes within quotes",
    block(`name: 'it''s'`, String.raw`description: "for \"decks\""`),
    { name: "it's", description: 'for "decks"' },
  ],
  ["a name of quotes only", block(`name: ""`), { name: "pdf" }],
  [
    "folded lines",
    block("description: >-", "  one", "  two", "", "  three"),
    { name: "pdf", description: "one two\nthree" },
  ],
  ["kept lines", block("description: |", "  one", "  two"), { name: "pdf", description: "one\ntwo" }],
  [
    "lines further in",
    block("description: |-", "  for:", "    - one", " two"),
    { name: "pdf", description: "for:\n  - one\ntwo" },
  ],
  ["a plain value that goes on", block("description: one", "  two"), { name: "pdf", description: "one\ntwo" }],
  ["a line of blanks", block("description: |-", "  one", "  ", "  two"), { name: "pdf", description: "one\n\ntwo" }],
  ["an empty line", block("description: |", "  one", "", "  two", "name: x"), { name: "x", description: "one\n\ntwo" }],
  ["an unknown key with a list", block("tags:", "  - a", "group: 办公", "x"), { name: "pdf", group: "办公" }],
  ["a repeated key", block("name: one", "name: two"), { name: "two" }],
  ["a colon in the value", block("description: 用法: 见正文"), { name: "pdf", description: "用法: 见正文" }],
])("front matter with %s", (_what, text, expected) => {
  expect(read(text)).toEqual(expected);
});

test.each([
  ["---\na: 1\n...\nbody", "a: 1", "body"],
  ["---\r\na: 1\r\n-----\r\nbody", "a: 1", "body"],
  ["---\n---\nbody\n---\n", "", "body\n---\n"],
  ["---\na: 1\n---", "a: 1", ""],
  ["--- \nbody", undefined, "--- \nbody"],
  ["text\n---\n", undefined, "text\n---\n"],
])("divides %j into its front matter and its text", (text, frontMatter, body) => {
  expect(splitSkillFile(text)).toEqual({ frontMatter, body });
});
