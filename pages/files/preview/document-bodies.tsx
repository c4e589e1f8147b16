// Word, Excel and PowerPoint files, as the HTML that the core made of them and that has been sanitised since.
import "../../rendering/markdown/markdown.css";
import { type MouseEvent, memo } from "react";
import { followDocumentLink } from "../../rendering/editor/document-links.ts";

const followLink = ({ nativeEvent, currentTarget }: MouseEvent) => followDocumentLink(nativeEvent, currentTarget);

export const DocumentBody = memo(({ html, kind }: { html: string; kind: "word" | "office" }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it hears the links inside it
  <div
    className={kind === "word" ? "word-preview markdown reading-text" : "office-preview-host"}
    onClick={followLink}
    onAuxClick={followLink}
    // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised when it was loaded
    dangerouslySetInnerHTML={{ __html: html }}
  />
));
