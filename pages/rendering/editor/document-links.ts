// No link of a document takes the program's page away, whether it is Markdown or HTML, and whichever button presses it.
import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { HEADINGS, slugifyHeading } from "./heading-ids.ts";

export const documentLinks = Extension.create({
  name: "documentLinks",
  addProseMirrorPlugins: () => [
    new Plugin({
      view(view) {
        const listening = new AbortController();
        for (const type of ["click", "auxclick"] as const) {
          const onClick = (event: MouseEvent) => followDocumentLink(event, view.dom, !view.editable);
          view.dom.addEventListener(type, onClick, { capture: true, signal: listening.signal });
        }
        return { destroy: () => listening.abort() };
      },
    }),
  ],
});

/** A web link opens in the system's browser, "#…" scrolls, and any other does nothing. */
export function followDocumentLink(event: MouseEvent, root: Element, mayFollow = true): void {
  const link = (event.target as Element).closest("a, area");
  if (!link) return;
  event.preventDefault();
  if (!mayFollow || event.button > 1) return;
  const address = link.getAttribute("href") ?? "";
  if (/^https?:\/\//i.test(address)) {
    pageBridge.openExternal(address).catch((error) => console.error("[MarkdownRichEditor] 打开链接失败:", error));
  } else if (address.startsWith("#")) {
    findAnchor(root, decodePercent(address.slice(1)))?.scrollIntoView({ block: "start" });
  }
}

function findAnchor(root: Element, name: string): Element | undefined {
  if (!name) return root;
  const named = root.querySelector(`[id="${CSS.escape(name)}"], [name="${CSS.escape(name)}"]`);
  const slug = slugifyHeading(name);
  return named ?? [...root.querySelectorAll(HEADINGS)].find(({ textContent }) => slugifyHeading(textContent) === slug);
}
