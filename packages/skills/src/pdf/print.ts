// Prints a page with the installed browser.
import { type PageJob, withPage } from "../shared/browser.ts";

const FOOTER = `<div style="width:100%;text-align:center;font:8px Arial,sans-serif;color:#6b7785"><span class="pageNumber"></span> / <span class="totalPages"></span></div>`;

export interface Print {
  bytes: Uint8Array;
  /** Pictures that the page names and that could not be loaded. */
  missing: string[];
}

/** A file keeps its own look. Page numbers are only added to pages that we have made. */
export function printPage(page: PageJob["page"]): Promise<Print> {
  return withPage({ page, purpose: "生成 PDF " }, async ({ print, missing }) => ({
    bytes: await print({
      generateDocumentOutline: true,
      displayHeaderFooter: "html" in page,
      headerTemplate: "<span></span>",
      footerTemplate: FOOTER,
    }),
    missing,
  }));
}
