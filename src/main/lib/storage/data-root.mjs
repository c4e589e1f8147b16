// Finds the folder in which the program keeps its data, and whether this is an installed build. Written in plain
// JavaScript, since the start script uses it too, and runs on any version of Node.js.
import { existsSync, realpathSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { basename, isAbsolute, join, relative, sep } from "node:path";
import { fileURLToPath } from "node:url";

/** An empty file that installers put beside the program's package.json. */
const INSTALLED_MARK = fileURLToPath(new URL("../../../../installed-build", import.meta.url));

const PACKAGED_TEST_PREFIX = "velmora-personal-packaged-smoke-";

export function findDataRoot({ env = process.env, home = homedir(), packaged = existsSync(INSTALLED_MARK) } = {}) {
  const testHome = env.VELMORA_PERSONAL_TEST_HOME;
  if (testHome) {
    const allowed = !packaged || (env.VELMORA_PERSONAL_PACKAGED_SMOKE === "1" && isPackagedTestFolder(testHome));
    if (!allowed || !isOwnTemporaryFolder(testHome)) throw new Error("测试目录必须是系统临时目录的独立子目录");
    return { root: testHome, packaged, test: true };
  }
  return { root: join(home, packaged ? ".velmora-personal" : ".velmora-personal-v1-dev"), packaged, test: false };
}

function isPackagedTestFolder(folder) {
  return basename(folder).startsWith(PACKAGED_TEST_PREFIX);
}

/** Tests must never change a person's data, not even through a link. */
export function isOwnTemporaryFolder(folder) {
  if (!isAbsolute(folder)) return false;
  const below = relative(realpathSync(tmpdir()), realpathSync(folder));
  return below !== "" && below !== ".." && !below.startsWith(`..${sep}`) && !isAbsolute(below);
}
