import type { Plugin } from "vite";

/**
 * A plug-in of the build: text waits for our fonts instead of appearing in another one first. They are local, so that
 * is quick.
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
