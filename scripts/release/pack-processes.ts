// Packs the code of the processes that each start and each message need. From its sources, the start of an installed build
// opens 2,400 more files, one after the other. Where a hard disk or a virus scanner holds up each, that is most of the start.
import { writeFileSync } from "node:fs";
import { dirname, isAbsolute, join, posix, relative, resolve, sep } from "node:path";
import { type ChunkingContext, type Plugin, rolldown } from "rolldown";

/** Each is packed alone, and so loads only what it needs. All other processes, and all threads, run from their sources. */
const ENTRIES = [
  "src/main/index.ts",
  "src/utility/agent-process.ts",
  "services/local/main.ts",
  "scripts/installed/start.ts",
];
/** The last one loads the core in parts. They stay apart, so that the browser still gets answers in between. */
const CORE_START = ["src/main/index.ts", "src/main/start/program.ts", "src/main/start/load-core.ts"];

const PLACES = /import\.meta\.(url|filename|dirname)/g;

/** In the folder of an archive, each entry then only loads its packed code. */
export async function packProcesses(root: string, folder: string): Promise<void> {
  await Promise.all(ENTRIES.map((entry) => packProcess(root, folder, entry)));
}

async function packProcess(root: string, folder: string, entry: string): Promise<void> {
  const name = entry.replace(/\.ts$/, "").replaceAll("/", "-");
  const target = `dist/processes/${name}`;
  const fromTarget = (file: string) => relative(join(root, target), file).split(sep).join("/");
  await using build = await rolldown({
    cwd: root,
    input: { [name]: join(root, entry) },
    platform: "node",
    preserveEntrySignatures: false,
    // Else functions are rewritten, too, and pages and the sandbox get some of them as their text.
    treeshake: false,
    external: (id) => !isAbsolute(id) && !/^(\.|zod(\/|$)|@velmora\/)/.test(id),
    plugins: [keepPlaces(fromTarget)],
  });
  const groups = [{ name: findCoreParts(root), debugName: "core", includeDependenciesRecursively: false }];
  await build.write({
    dir: join(folder, target),
    chunkFileNames: "[name].js",
    codeSplitting: { groups },
    minify: false,
    sourcemap: true,
    sourcemapExcludeSources: true,
    sourcemapPathTransform: (source, map) => fromTarget(resolve(dirname(map), source)),
  });
  const lines = [
    'import { setSourceMapsSupport } from "node:module";',
    "// So that errors name their place in the sources.",
    "setSourceMapsSupport(true);",
    `await import(${JSON.stringify(posix.relative(posix.dirname(entry), `${target}/${name}.js`))});`,
  ];
  writeFileSync(join(folder, entry), `${lines.join("\n")}\n`);
}

/** What a module says of its own place stays true, and what differs from release to release is still read from its file. */
function keepPlaces(fromTarget: (file: string) => string): Plugin {
  return {
    name: "keep-places",
    resolveId: {
      filter: { id: /^\..*\.json$/ },
      handler: (id, importer) => ({ id: fromTarget(join(dirname(importer!), id)), external: true }),
    },
    transform: {
      filter: { code: PLACES },
      handler(code, id) {
        const file = fromTarget(id);
        const path = (to: string) => `process.getBuiltinModule("node:path").join(import.meta.dirname, "${to}")`;
        const places: Record<string, string> = {
          url: `new URL("${file}", import.meta.url).href`,
          filename: path(file),
          dirname: path(posix.dirname(file)),
        };
        return { code: code.replace(PLACES, (_, what) => places[what]!), map: null };
      },
    },
  };
}

/** Puts a module into the first part of the core's start that needs it. So parts only import earlier ones. */
function findCoreParts(root: string): (id: string, graph: ChunkingContext) => string | undefined {
  const steps = CORE_START.map((path) => join(root, path));
  let parts: Map<string, string> | undefined;

  function findParts(graph: ChunkingContext): Map<string, string> {
    const found = new Map<string, string>();
    const add = (id: string, part: string) => {
      const module = graph.getModuleInfo(id);
      if (!module || found.has(id)) return;
      found.set(id, part);
      for (const needed of module.importedIds) add(needed, part);
    };
    const loaded = graph.getModuleInfo(steps.at(-1)!)?.dynamicallyImportedIds ?? [];
    for (const [index, id] of [...steps, ...loaded].entries()) add(id, `start-${index + 1}`);
    // It waits for the others, which would wait for it if they had to import it.
    found.delete(steps[0]!);
    return found;
  }

  return (id, graph) => {
    parts ??= findParts(graph);
    return parts.get(id);
  };
}
