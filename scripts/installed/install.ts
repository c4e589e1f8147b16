// What "install.sh" and "install.cmd" run: sets the unpacked version up in a folder of the person's own, and makes it the
// current one. It needs no administrator, and never touches the data.
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join, relative, resolve } from "node:path";
import { renameWhenFree } from "../../src/host/busy-files.ts";
import { isPathWithinRoot } from "../../src/main/lib/storage/real-path.ts";
import { folderOfVersion, setCurrentVersion } from "../../src/main/lib/updater/installation.ts";
import { launcherFor } from "./launchers.ts";
import { linkPackages } from "./link-packages.ts";
import { addSystemEntries } from "./system-entries.ts";

const DEFAULT_FOLDERS: Partial<Record<NodeJS.Platform, string>> = {
  win32: join(process.env.LOCALAPPDATA ?? join(homedir(), "AppData", "Local"), "Programs", "Velmora"),
  darwin: join(homedir(), "Library", "Application Support", "Velmora"),
};

const source = join(import.meta.dirname, "../..");
const home = resolve(process.argv[2] ?? DEFAULT_FOLDERS[process.platform] ?? join(homedir(), ".local/share/velmora"));
const { version } = JSON.parse(readFileSync(join(source, "package.json"), "utf8"));
const folder = folderOfVersion(home, version);
const { name, text } = launcherFor(process.platform);
const launcher = join(home, name);

try {
  if (!existsSync(folder)) {
    // A virus scanner looks at each of its many files.
    console.log("正在安装，可能需要几分钟，请不要关闭这个窗口……");
    copyVersion();
  }
  // The first start does the same, but not everybody who starts it may write here.
  linkPackages(folder);
  // Windows reads a script piece by piece while it runs.
  if (!existsSync(launcher) || readFileSync(launcher, "utf8") !== text) writeFileSync(launcher, text, { mode: 0o755 });
  setCurrentVersion(home, version);
} catch (error) {
  console.error(`没能安装到 ${home}：${(error as Error).message}`);
  process.exit(1);
}
try {
  addSystemEntries({ home, launcher, resources: join(folder, "resources") });
} catch (error) {
  console.warn(`没能加入系统菜单：${(error as Error).message}`);
}
console.log(`Velmora ${version} 已安装。从系统菜单打开，或运行：\n${launcher}`);

function copyVersion(): void {
  if (isPathWithinRoot(folder, source)) throw new Error("请把安装包解压到一个单独的文件夹里");
  const aside = `${folder}.copy`;
  rmSync(aside, { recursive: true, force: true });
  mkdirSync(aside, { recursive: true });
  try {
    cpSync(source, aside, {
      recursive: true,
      filter: (path) => relative(source, path) !== join("node_modules", "@velmora"),
    });
    renameWhenFree(aside, folder);
  } finally {
    rmSync(aside, { recursive: true, force: true });
  }
}
