// Texts of the browser's errors that this program has to recognise, since the protocol has no codes for them. The
// browser updates itself, so a test checks each text with the installed one.
export const BROWSER_WORDS = {
  /** The document was replaced while an expression was running. */
  documentReplaced: /context|navigated|active page/i,
  /** An element is hidden, or was removed. */
  noBox: /layout object|box model|detached from document|No node (?:found|with given id)/i,
  /** A page tries to open a local file or one of the browser's own pages. Names the address. */
  localRefused: /^Not allowed to load local resource: (.+)$/s,
};
