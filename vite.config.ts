// Builds the pages: every HTML file in `pages` is an entry, and everything that a page loads comes from its own origin.
// The bridge script, which the desktop host runs before a page's own scripts, is built beside them as "bridge.js".
import { existsSync, globSync } from "node:fs";
import { join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, defineConfig, normalizePath, type Plugin, type Rolldown } from "vite";
import { waitForFonts } from "./pages/ui/wait-for-fonts.ts";
import { collectLicenses } from "./scripts/start/licenses.ts";

const root = import.meta.dirname;
const pages = join(root, "pages");

const moduleAt = (path: string) => normalizePath(join(pages, path));
/** The script of every window, and what the main window shows first. */
const ENTRY = moduleAt("shell/entry/main.tsx");
const FIRST_PARTS = ["shell/entry/main-window.tsx", "conversation/agent-view.tsx"].map(moduleAt);
/** They share much with the main window, and are to load nothing that only that one needs. */
const OTHER_WINDOWS = [
  "quick-task/quick-task-app.tsx",
  "dictation/dictation-window.tsx",
  "dictation/indicator-window.tsx",
  "files/preview/detached-window.tsx",
].map(moduleAt);

type ModuleGraph = Pick<Rolldown.ChunkingContext, "getModuleInfo">;

/** Pages for an ordinary browser, without the core: they are no part of the program. */
const TRIALS = ["preview.html", "gallery.html"];

export default defineConfig({
  root: pages,
  plugins: [
    waitForFonts(),
    react(),
    tailwindcss(),
    bridgeScript(join(root, "src/main/page-bridge/index.ts")),
    startFiles(),
    collectLicenses(root, "licenses.txt"),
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

/**
 * Puts what the main window needs at its start into a few files, in place of dozens, and lets them load side by side,
 * instead of each when the one before has run. What the same windows need is one file.
 */
function startFiles(): Plugin {
  /** For each module of the start: which other windows need it, at once or later. */
  let users: Map<string, string> | undefined;

  function findUsers(graph: ModuleGraph): Map<string, string> {
    const everywhere = needs(graph, ENTRY);
    const others = OTHER_WINDOWS.flatMap((window) => [needs(graph, window), needs(graph, window, { later: true })]);
    const modules = new Set([ENTRY, ...FIRST_PARTS].flatMap((part) => [...needs(graph, part)]));
    const usersOf = (id: string) => others.map((other) => Number(everywhere.has(id) || other.has(id))).join("");
    return new Map([...modules].map((id) => [id, usersOf(id)]));
  }

  // What a module imports has all its users, and perhaps more. So whatever has the most finds its file first.
  const groups = Array.from({ length: 2 * OTHER_WINDOWS.length + 1 }, (_, count) => ({
    priority: count + 1,
    name(id: string, graph: ModuleGraph) {
      users ??= findUsers(graph);
      const found = [ENTRY, ...FIRST_PARTS].includes(id) ? undefined : users.get(id);
      return found?.replaceAll("0", "").length === count ? `start-${found}` : null;
    },
  }));

  return {
    name: "start-files",
    apply: "build",
    buildStart() {
      users = undefined;
    },
    outputOptions: (options) => ({ ...options, codeSplitting: { groups } }),
    transformIndexHtml: {
      order: "post",
      handler(_page, { bundle = {}, chunk: entry }) {
        const chunks = new Map(
          Object.values(bundle).flatMap((file) => (file.type === "chunk" ? [[file.fileName, file] as const] : [])),
        );
        const holdsPart = (file: Rolldown.OutputChunk) => FIRST_PARTS.some((part) => file.moduleIds.includes(part));
        const first = new Set([...chunks.values()].filter(holdsPart));
        // A set also visits what is added meanwhile: all that the parts import, directly or not.
        for (const { imports } of first) for (const name of imports) first.add(chunks.get(name)!);
        // The page loads these anyway.
        for (const name of [entry!.fileName, ...entry!.imports]) first.delete(chunks.get(name)!);
        const styles = new Set([...first].flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]));
        const link = (file: string, attrs: Record<string, string>) => ({
          tag: "link",
          attrs: { ...attrs, crossorigin: true, href: `/${file}` },
          injectTo: "head" as const,
        });
        return [
          ...[...first].map(({ fileName }) => link(fileName, { rel: "modulepreload" })),
          ...[...styles].map((file) => link(file, { rel: "preload", as: "style" })),
        ];
      },
    },
  };
}

/** All that a module imports, directly or not, and on wish what it imports later. */
function needs(graph: ModuleGraph, module: string, { later = false } = {}): Set<string> {
  const found = new Set([module]);
  for (const id of found) {
    const { importedIds = [], dynamicallyImportedIds = [] } = graph.getModuleInfo(id) ?? {};
    for (const next of later ? [...importedIds, ...dynamicallyImportedIds] : importedIds) found.add(next);
  }
  return found;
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
