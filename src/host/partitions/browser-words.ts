// Sentences of the installed browser on which behaviour depends, since the protocol has no code for them. It updates itself:
// a test asks the real one for each.
export const BROWSER_WORDS = {
  /** A document goes away under an evaluation. */
  documentReplaced: /context|navigated|active page/i,
  /** An element is hidden, or was removed. */
  noBox: /layout object|box model|detached from document|No node (?:found|with given id)/i,
  /** A page tries to open a local file or one of the browser's own pages. Names the address. */
  localRefused: /^Not allowed to load local resource: (.+)$/s,
};
