// Links in a document, whether it is Markdown or HTML, must never replace the program's page, with any mouse button.
import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { isAbsoluteFilePath, isRelativeLink } from "../markdown/file-paths.ts";
import { HEADINGS, slugifyHeading } from "./heading-ids.ts";
import type { FileAccessReference } from "./media-source.ts";

export const createDocumentLinks = (files: FileAccessReference | null) =>
  Extension.create({
    name: "documentLinks",
    addProseMirrorPlugins: () => [
      new Plugin({
        view(view) {
          const listening = new AbortController();
          const onClick = (event: MouseEvent) =>
            followDocumentLink(event, view.dom, view.editable ? null : (files?.open ?? noFiles));
          for (const type of ["click", "auxclick"] as const)
            view.dom.addEventListener(type, onClick, { capture: true, signal: listening.signal });
          return { destroy: () => listening.abort() };
        },
      }),
    ],
  });

const noFiles = () => {};

/**
 * Opens web links in the system's browser, scrolls to "#…" and opens files with `openFile`. If that is null, no links
 * are followed.
 */
export function followDocumentLink(
  event: MouseEvent,
  root: Element,
  openFile: ((target: string) => void) | null = noFiles,
): void {
  const link = (event.target as Element).closest("a, area");
  if (!link) return;
  event.preventDefault();
  if (!openFile || event.button > 1) return;
  const address = link.getAttribute("href") ?? "";
  if (/^https?:\/\//i.test(address)) {
    pageBridge.openExternal(address).catch((error) => console.error("[MarkdownRichEditor] 打开链接失败:", error));
  } else if (address.startsWith("#")) {
    findAnchor(root, decodePercent(address.slice(1)))?.scrollIntoView({ block: "start" });
  } else if (isAbsoluteFilePath(address) || isRelativeLink(address)) {
    openFile(address);
  }
}

function findAnchor(root: Element, name: string): Element | undefined {
  if (!name) return root;
  const named = root.querySelector(`[id="${CSS.escape(name)}"], [name="${CSS.escape(name)}"]`);
  const slug = slugifyHeading(name);
  return named ?? [...root.querySelectorAll(HEADINGS)].find(({ textContent }) => slugifyHeading(textContent) === slug);
}
