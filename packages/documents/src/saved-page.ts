// A web page that was saved as a single file (MHTML), with its pictures. Web systems and Word write such files, and call
// them ".doc" or ".xls".

const HEAD_END = /\r?\n\r?\n/;
const MOST_HEAD = 10_000;
/** How deep a page may lie within other entries. */
const MOST_DEPTH = 3;

/** Returns the page itself. For a workbook, which has a page for each sheet, these follow each other. */
export function savedPage(text: string): string | undefined {
  const pages = listPages(text, MOST_DEPTH);
  if (pages.length === 0) return undefined;
  const isFrame = (page: string) => /<frameset\b/i.test(page);
  return isFrame(pages[0]!) ? pages.filter((page) => !isFrame(page)).join("\n") : pages[0];
}

function listPages(source: string, depth: number): string[] {
  const entry = source.trimStart();
  const end = HEAD_END.exec(entry.slice(0, MOST_HEAD));
  const head = end ? entry.slice(0, end.index) : "";
  const [, kind = ""] = /^content-type:\s*([\w/]+)/im.exec(head) ?? [];
  const content = entry.slice(head.length).trimStart();
  if (/^multipart\//i.test(kind)) {
    const [, border] = /\bboundary="?([^"\s;]+)/i.exec(head) ?? [];
    return border && depth > 0 ? content.split(`--${border}`).flatMap((part) => listPages(part, depth - 1)) : [];
  }
  // The list of a workbook's sheets, to click on.
  return /^text\/html$/i.test(kind) && !/\btabstrip\b/i.test(head) ? [decode(head, content)] : [];
}

function decode(head: string, content: string): string {
  const [, encoding = ""] = /^content-transfer-encoding:\s*([\w-]+)/im.exec(head) ?? [];
  const bytes = /^base64$/i.test(encoding)
    ? Buffer.from(content, "base64")
    : /^quoted-printable$/i.test(encoding)
      ? Buffer.from(
          content
            .replace(/=[ \t]*\r?\n/g, "")
            .replace(/=([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))),
          "latin1",
        )
      : undefined;
  if (!bytes) return content;
  const named = /\bcharset=["']?([\w-]+)/i;
  const [, charset = "utf-8"] = named.exec(head) ?? named.exec(bytes.toString("latin1")) ?? [];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // It has a name that only one program knows.
    return bytes.toString();
  }
}
