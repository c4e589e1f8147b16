import type { Plugin } from "vite";

/** For the build: our fonts lie on this computer, so text waits for them instead of appearing in another font first. */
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
