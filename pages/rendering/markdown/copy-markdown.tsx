// Copies an answer for all programs: documents, spreadsheets and mails take its HTML, all others its Markdown.
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { Components } from "react-markdown";
import { copyText } from "../code/copy-text.ts";
import { drawAll } from "../list/gradual-row.tsx";
import { COPIED_ANSWER, removeLooks } from "./copied-html.ts";
import { DrawnBlocks } from "./drawn-blocks.tsx";
import { KEEP_LINES } from "./text-nodes.ts";

export async function copyMarkdown(markdown: string): Promise<void> {
  try {
    const html = `<div ${COPIED_ANSWER}>${drawHtml(markdown)}</div>`;
    const toBlob = (content: string, type: string) => ({ [type]: new Blob([content], { type }) });
    const item = new ClipboardItem({ ...toBlob(markdown, "text/plain"), ...toBlob(html, "text/html") });
    await navigator.clipboard.write([item]);
  } catch (error) {
    console.warn("[Clipboard] 没能连同格式一起复制:", error);
    await copyText(markdown);
  }
}

/** Pictures on this computer are taken from the page, because other programs can't load them by their address. */
const ELEMENTS: Components = {
  img({ src = "", alt = "" }) {
    if (/^https?:/i.test(src)) return <img src={src} alt={alt} />;
    const pictures = document.querySelectorAll<HTMLImageElement>("[data-local-markdown-image]");
    const shown = [...pictures].find(({ dataset }) => dataset.localMarkdownImage === decodePercent(src));
    return shown ? <img src={shown.src} alt={alt} /> : alt;
  },
};

function drawHtml(markdown: string): string {
  const shown = document.createElement("div");
  const root = createRoot(shown);
  flushSync(() => root.render(<DrawnBlocks text={markdown} elements={ELEMENTS} plugins={KEEP_LINES} />));
  // The parts of a long text would be drawn later.
  drawAll(shown);
  const html = removeLooks(shown.cloneNode(true) as Element).innerHTML;
  root.unmount();
  return html;
}
