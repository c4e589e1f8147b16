// Builds the pages: every HTML file in `pages` is an entry, and everything that a page loads comes from its own origin.
// The bridge script, which the desktop host runs before a page's own scripts, is built beside them as "bridge.js".
import { existsSync, globSync } from "node:fs";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, defineConfig, type Plugin, type Rolldown } from "vite";
import { waitForFonts } from "./pages/ui/wait-for-fonts.ts";

const root = import.meta.dirname;
const pages = join(root, "pages");

/** Pages for an ordinary browser, without the core: they are no part of the program. */
const TRIALS = ["preview.html", "gallery.html"];

export default defineConfig({
  root: pages,
  plugins: [
    waitForFonts(),
    react(),
    tailwindcss(),
    bridgeScript(join(root, "src/main/page-bridge/index.ts")),
    preloadParts("main-window", "agent-view"),
  ],
  build: {
    outDir: join(root, "dist/pages"),
    emptyOutDir: true,
    target: "chrome120",
    rolldownOptions: {
      input: globSync("*.html", { cwd: pages, exclude: TRIALS }).map((name) => join(pages, name)),
      // On a busy computer the first start would print a table of them.
      checks: { bundlerTimings: false },
    },
    // The pages lie on this computer: one large file loads as fast as several small ones.
    chunkSizeWarningLimit: 10_000,
  },
});

/** Parts that every start needs load side by side, instead of each when the one before has run. */
function preloadParts(...names: string[]): Plugin {
  return {
    name: "preload-parts",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler(_page, { bundle = {}, chunk: entry }) {
        const parts = new Set(
          Object.values(bundle).filter((file) => file.type === "chunk" && names.includes(file.name)),
        );
        // A set also visits what is added meanwhile: all that the parts import, directly or not.
        for (const part of parts) {
          for (const file of part.type === "chunk" ? part.imports : []) parts.add(bundle[file]!);
        }
        const chunks = [...parts].filter((part) => part.type === "chunk" && part.fileName !== entry?.fileName);
        const scripts = chunks.map(({ fileName }) => fileName);
        const styles = new Set(chunks.flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]));
        const link = (file: string, attrs: Record<string, string>) => ({
          tag: "link",
          attrs: { ...attrs, crossorigin: true, href: `/${file}` },
          injectTo: "head" as const,
        });
        return [
          ...scripts.map((file) => link(file, { rel: "modulepreload" })),
          ...[...styles].map((file) => link(file, { rel: "preload", as: "style" })),
        ];
      },
    },
  };
}

/** The entry's default export receives the page's transport, which is the one argument of the finished script. */
function bridgeScript(entry: string): Plugin {
  return {
    name: "bridge-script",
    apply: "build",
    async generateBundle() {
      if (!existsSync(entry)) return;
      const built = (await build({
        configFile: false,
        logLevel: "warn",
        build: {
          write: false,
          target: "chrome120",
          lib: { entry, formats: ["iife"], name: "installBridge", fileName: "bridge" },
          rolldownOptions: { output: { exports: "default" } },
        },
      })) as Rolldown.RolldownOutput[];
      const { code, moduleIds } = built[0]!.output[0];
      for (const id of moduleIds) this.addWatchFile(id);
      this.emitFile({ type: "asset", fileName: "bridge.js", source: `${code}\ninstallBridge(arguments[0]);\n` });
    },
  };
}
