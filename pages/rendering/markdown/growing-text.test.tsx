// A reply is rendered in pieces while it arrives. The final result must be the same as if the whole text had been
// rendered at once.
import { parseHTML } from "linkedom";
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import Markdown from "react-markdown";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { HTML_PLUGINS, NOTE_NAMES } from "./drawn-blocks.tsx";
import { MARKDOWN_GRAMMAR } from "./markdown-blocks.ts";
import { WebLink } from "./markdown-elements.tsx";
import { PlainMarkdown } from "./plain-markdown.tsx";
import { KEEP_LINES, remarkHtmlParagraphs } from "./text-nodes.ts";

beforeEach(() => {
  const { window } = parseHTML("<html><body></body></html>");
  vi.stubGlobal("window", window);
  vi.stubGlobal("document", window.document);
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  for (const name of ["requestIdleCallback", "cancelIdleCallback", "requestAnimationFrame"])
    vi.stubGlobal(name, () => 0);
  onTestFinished(() => void vi.unstubAllGlobals());
});

/** Renders one step after another in the same place. */
async function drawAll(steps: ReactNode[]): Promise<string> {
  const box = document.createElement("div");
  const root = createRoot(box);
  for (const step of steps) await act(async () => root.render(step));
  const html = box.querySelector(".markdown")!.innerHTML;
  await act(async () => root.unmount());
  // Unlike a browser, this document keeps an empty style attribute.
  const withoutIt = html.replace(/>\n+</g, "><").replaceAll(' style="color:"', "");
  // The order of attributes depends on when each was set.
  return withoutIt.replace(/( data-[\w-]+="")( style="[^"]*")/g, "$2$1");
}

const readAtOnce = (text: string) => (
  <div className="markdown">
    <Markdown
      remarkPlugins={[...MARKDOWN_GRAMMAR, ...KEEP_LINES, remarkHtmlParagraphs]}
      rehypePlugins={HTML_PLUGINS}
      remarkRehypeOptions={NOTE_NAMES}
      components={{ a: ({ href = "", children }) => <WebLink target={href}>{children}</WebLink> }}
    >
      {text}
    </Markdown>
  </div>
);

const lines = (count: number, line: (number: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join("\n");

it.each([
  [
    "a link whose address comes at the end",
    '看[这里][1]、[那里]和[1]。\n\n- [项][那里]\n\n# 来源\n[1]: /a\n[那里]: </b> "题"\n\n后文',
  ],
  [
    "text that only looks like the address of a link",
    "看[1]\n[1]: /a\n\n```\n[2]: /b\n```\n[2]\n\n[3]: 一句 话\n\n[3]",
  ],
  ["footnotes", "一[^1]\n\n二[^b]\n\n[^1]: 注\n\n    又\n[^b]: 另一注\n\n后文"],
  [
    "footnotes in a different order than their references",
    "| a[^c] |\n| - |\n| `[^x]` |\n\n[^x]: 见[^b]\n还有\n\n```\n[^b]\n```\n- 项[^a]和[^C]\n\n> 引[^没有][^x]\n\n[^a]: 甲\n[^b]: 乙[1]\n[^c]: 丙\n\n[1]: /a",
  ],
  ["code without a closing fence", "看：\n\n```js\nlet a;\n\n| a |\n| - |\n# b"],
  [
    "a table directly after a line of text",
    `前文\n| a | b |\n|:-:|---|\n${lines(120, (number) => `| **${number}** | x |`)}\n\n后文`,
  ],
  ["tables followed by other lines", "| a |\n| - |\n| b |\nc\n\n| d |\n| - | - |\n| e |\n> f"],
  [
    "a list that continues",
    "1. 一\n\n   二\n   - 三\n\n     | a |\n     | - |\n2. 四\n五\n\n   ```\n   六\n\n   ```\n7. 八",
  ],
  [
    "HTML and formulas with empty lines",
    "<pre>\n\n| a |\n| - |\n</pre>\n\n$$\n| a |\n| - |\n$$\n\n<!-- a\n\n```\n-->\n\nb",
  ],
  ["many blocks", lines(300, (number) => `## ${number}\n\n段落 **${number}**，[链接](/a)。\n\n- 项\n\n  还是`)],
])("%s", async (_what, text) => {
  const steps = Math.min(text.length, 150);
  const growing = Array.from({ length: steps }, (_, step) =>
    text.slice(0, Math.ceil((text.length * (step + 1)) / steps)),
  );
  expect(await drawAll(growing.map((part) => <PlainMarkdown key="growing" text={part} />))).toBe(
    await drawAll([readAtOnce(text)]),
  );
});
