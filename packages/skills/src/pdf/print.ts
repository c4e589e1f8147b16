// Prints a page with the installed browser.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { type PageJob, withPage } from "../shared/browser.ts";

const FOOTER = `<div style="width:100%;text-align:center;font:8px Arial,sans-serif;color:#6b7785"><span class="pageNumber"></span> / <span class="totalPages"></span></div>`;

export interface Print {
  bytes: Uint8Array;
  /** Pictures that the page names and that could not be loaded. */
  missing: string[];
}

const headerOf = (text: string) =>
  `<div style="width:100%;margin:0 20mm;text-align:right;font:8px Arial,sans-serif;color:#6b7785">${escapeMarkup(text)}</div>`;

/** A file keeps its own look. The header and page numbers are only added to pages that we have made. */
export function printPage(page: PageJob["page"] & { header?: string }): Promise<Print> {
  return withPage({ page, purpose: "生成 PDF " }, async ({ print, missing }) => ({
    bytes: await print({
      generateDocumentOutline: true,
      displayHeaderFooter: "html" in page,
      headerTemplate: headerOf(page.header ?? ""),
      footerTemplate: FOOTER,
    }),
    missing,
  }));
}
