import { DOMParser as ServerParser } from "linkedom";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { editorHtmlToMarkdown, htmlToMarkdown, OWN_PATH } from "./html-to-markdown.ts";

beforeAll(() => {
  // Unlike a browser's, this parser doesn't add a `body`.
  class Parser {
    parseFromString(html: string) {
      return new ServerParser().parseFromString(`<!doctype html><html><body>${html}</body></html>`, "text/html");
    }
  }
  vi.stubGlobal("DOMParser", Parser);
});

const lines = (...all: string[]) => all.join("\n");

describe("HTML from an editor", () => {
  const cases: [what: string, html: string, markdown: string][] = [
    ["an empty editor", "<p></p>", ""],
    ["paragraphs", "<p>a</p><p>b<br>c</p>", "a\n\nb\nc"],
    ["marks", "<p><strong>a</strong> <em>b</em> <s>c</s> <u>d</u></p>", "**a** *b* ~~c~~ <u>d</u>"],
    [
      "text that looks like Markdown",
      "<p># a*b_c|d\\</p><p>12. x</p><p>## y</p>",
      "\\# a\\*b\\_c\\|d\\\\\n\n12\\. x\n\n\\## y",
    ],
    ["a link", '<p><a href="/a b<c">x</a></p>', "[x](</a b%3Cc>)"],
    ["code with backticks", "<p><code>a``b</code></p>", "``` a``b ```"],
    ["a code block", '<pre><code class="language-js">a*b<br>```</code></pre>', "````js\na*b\n```\n````"],
    ["a heading and a rule", "<h3>a</h3><hr><p>b</p>", "### a\n---\nb"],
    ["a quote", "<blockquote><p>a</p><p>b</p></blockquote><p>c</p>", "> a\n> \n> b\n\nc"],
    ["formulas", '<p>x <span data-type="math-inline" data-latex="a_1"></span></p>', "x $a_1$"],
    ["a picture with a width", '<img src="a.png" alt="x" width="0300">', '<img src="a.png" alt="x" width="300">'],
    ["a picture of a document", `<img src="data:image/png;base64,AA==" ${OWN_PATH}="a.png">`, "![](<a.png>)"],
    ["a picture's content", '<img src="data:image/png;base64,AA==" alt="x">', "![x](<>)"],
    ["a picture without a width", '<img src="a b.png" alt="x" width="12.5" title="t">', '![x](<a b.png> "t")'],
    [
      "a list in a list",
      "<ol><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p><p>d</p></li></ol><p>e</p>",
      lines("1. a", "   - b", "2. c", "", "   d", "", "e"),
    ],
    [
      "a task list",
      '<ul data-type="taskList"><li data-checked="true"><p>a</p></li><li data-checked="false"><p>b</p></li></ul>',
      lines("- [x] a", "- [ ] b"),
    ],
    [
      "a table whose cells hold bars",
      "<table><tr><th>a|b</th></tr><tr><td><code>c|d</code></td><td><p>e</p><p>f</p></td></tr></table>",
      lines("| a\\|b |  |", "| --- | --- |", "| `c\\|d` | e f |"),
    ],
  ];
  it.each(cases)("%s", (_what, html, markdown) => expect(htmlToMarkdown(html)).toBe(markdown));
});

it("doesn't escape typed text if this is requested", () => {
  const html = "<p>**a** | 1. b</p><p>`c`</p>";
  expect(htmlToMarkdown(html, { skipMarkdownEscape: true })).toBe("**a** | 1. b\n\n`c`");
  expect(editorHtmlToMarkdown("<p>a</p><p>b</p>")).toBe("a\nb");
});

it("writes mentions as tokens, separated from the text after them", () => {
  const mention = (attributes: string) => `<span data-type="mention" ${attributes}>x</span>`;
  const html = [
    mention('data-id="报告/a b.md"'),
    mention('data-id="pdf" data-mention-suggestion-char="/"'),
    mention('data-id="files" data-mention-suggestion-char="#"'),
    mention('data-id="s1" data-mention-suggestion-char="&"'),
    mention('data-id="a1~%E5%B0%8F" data-mention-suggestion-char="&" data-mention-reference-type="agent"'),
    `${mention('data-id="q" data-mention-quote="%7B%7D"')} 好`,
  ].join("");
  expect(htmlToMarkdown(`<p>${html}</p>`)).toBe(
    "@file:%E6%8A%A5%E5%91%8A%2Fa%20b.md /skill:pdf #mcp:files &session:s1 &agent:a1~%E5%B0%8F &quote:%7B%7D 好",
  );
});
