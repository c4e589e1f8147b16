// How Node.js is started for each process of the program.

export const NODE_FLAGS = [
  // For its SQLite, which the program relies on.
  "--disable-warning=ExperimentalWarning",
  `--import=${new URL("compile-cache.mjs", import.meta.url).href}`,
];
