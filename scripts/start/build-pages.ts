// Builds the pages and the bridge script, once or after each change.
import { existsSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { build, type Plugin } from "vite";
import { BUILD_MARKER, BUILT_PAGES } from "./pages.ts";

/** The builder asks for a report of it. Its numbers are those of Linux and macOS, and of Windows. */
const FULL_DISK = /\(os error (28|112)\)/;

/** Builds aside and swaps, so that a program that is running always finds whole pages. */
export async function buildPages(root: string): Promise<void> {
  const begun = Date.now();
  // Whatever a person or a test has set: with another value, React draws everything twice.
  process.env.NODE_ENV = "production";
  const target = join(root, BUILT_PAGES);
  const aside = `${target}.${process.pid}`;
  try {
    await build({ ...base(root), build: { outDir: aside } });
    await writeFile(join(aside, BUILD_MARKER), String(begun));
    await mkdir(dirname(target), { recursive: true });
    await replaceFolder(target, aside);
  } catch (error) {
    throw FULL_DISK.test((error as Error).message)
      ? new Error("ENOSPC: no room for the pages", { cause: error })
      : error;
  } finally {
    await rm(aside, { recursive: true, force: true });
  }
}

async function replaceFolder(target: string, replacement: string): Promise<void> {
  const old = `${replacement}.old`;
  if (existsSync(target)) await rename(target, old).catch(ignore);
  try {
    await rename(replacement, target);
  } catch (error) {
    // Another program that was started at the same time may have built the same pages first.
    if (!existsSync(target)) throw error;
  } finally {
    await rm(old, { recursive: true, force: true });
  }
}

/** The other program has already moved the folder, or will delete it soon. */
function ignore(): void {}

/** Builds again after each change; open pages notice it and load themselves anew. Returns after the first build. */
export async function watchPages(root: string): Promise<void> {
  const watcher = await build({
    ...base(root),
    mode: "development",
    plugins: [reloadAfterBuild()],
    build: { watch: {}, minify: false, sourcemap: true },
  });
  if (!("on" in watcher)) throw new Error("The page builder does not watch");
  await new Promise<void>((resolve) => {
    watcher.on("event", (event) => {
      if (event.code === "ERROR") console.error(event.error.message);
      if (event.code === "END" || event.code === "ERROR") resolve();
    });
  });
}

function base(root: string) {
  return { configFile: join(root, "vite.config.ts"), logLevel: "warn" } as const;
}

function reloadAfterBuild(): Plugin {
  const script = `
    let loaded;
    setInterval(async () => {
      const reply = await fetch("/build-time.txt", { cache: "no-store" }).catch(() => null);
      if (!reply?.ok) return;
      const built = await reply.text();
      if (loaded !== undefined && built !== loaded) location.reload();
      loaded = built;
    }, 500);`;
  return {
    name: "reload-after-build",
    generateBundle() {
      this.emitFile({ type: "asset", fileName: "reload.js", source: script });
    },
    transformIndexHtml: () => [{ tag: "script", attrs: { src: "/reload.js", async: true } }],
    // Written last, when all other files exist.
    writeBundle: ({ dir }) => writeFile(join(dir!, "build-time.txt"), String(Date.now())),
  };
}
