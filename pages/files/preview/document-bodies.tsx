// Shows Word, Excel and PowerPoint files. The core converts them to HTML, which has already been sanitised here.
import "../../rendering/markdown/markdown.css";
import { type MouseEvent, memo, useLayoutEffect, useRef } from "react";
import { followDocumentLink } from "../../rendering/editor/document-links.ts";
import type { ScrollOffsets } from "../preview-editors.ts";
import { offsetsOf } from "./use-preview-scroll.ts";

const followLink = ({ nativeEvent, currentTarget }: MouseEvent) => followDocumentLink(nativeEvent, currentTarget);
const tablesIn = (host: Element) => [...host.querySelectorAll(".office-table-wrap")];

export const DocumentBody = memo(({ html, kind }: { html: string; kind: "word" | "office" }) => {
  const host = useRef<HTMLDivElement>(null);
  /** Each table has its own scroll position. They are restored when the file was changed and is loaded again. */
  const places = useRef<ScrollOffsets[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each text has new tables
  useLayoutEffect(() => {
    for (const [index, table] of tablesIn(host.current!).entries()) table.scrollTo(places.current[index]);
  }, [html]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only handles clicks on the links inside
    <div
      ref={host}
      className={kind === "word" ? "word-preview markdown reading-text" : "office-preview-host"}
      onClick={followLink}
      onAuxClick={followLink}
      onScrollCapture={({ currentTarget }) => (places.current = tablesIn(currentTarget).map(offsetsOf))}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the HTML was sanitised after loading
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
});
