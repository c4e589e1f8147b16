import type { Plugin } from "vite";

/**
 * A Vite plugin that makes text wait for our fonts instead of showing another font first. The fonts are local, so this
 * is fast.
 */
export function waitForFonts(): Plugin {
  return {
    name: "wait-for-fonts",
    enforce: "pre",
    transform: {
      filter: { id: /(@fontsource[^?]*|noto-color-emoji[^?]*)\.css/ },
      handler: (code) => code.replaceAll("font-display: swap", "font-display: block"),
    },
  };
}
