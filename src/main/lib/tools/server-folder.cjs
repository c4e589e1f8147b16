// Every Node.js process of an MCP server that was started with `npx` or its like loads this first (`package-runner.ts`). The
// first one that isn't the package manager itself is the server: it goes on to the project's folder, as if it had been started
// there.
const { basename } = require("node:path");
const { isMainThread } = require("node:worker_threads");

const { npm_lifecycle_event: step = "npx", VELMORA_SERVER_FOLDER: folder, VELMORA_SERVER_OPTIONS } = process.env;

const isPackageManager = /^(?:p?np[mx]|yarn)(?:-cli)?(?:\.[cm]?js)?$/.test(basename(process.argv[1] ?? ""));
// Scripts that set a package up are other steps, and need their own folder.
if (folder && step === "npx" && isMainThread && !isPackageManager) {
  process.chdir(folder);
  process.env.PWD = folder;
  process.env.INIT_CWD = folder;
  if (VELMORA_SERVER_OPTIONS) process.env.NODE_OPTIONS = VELMORA_SERVER_OPTIONS;
  else delete process.env.NODE_OPTIONS;
  delete process.env.VELMORA_SERVER_FOLDER;
  delete process.env.VELMORA_SERVER_OPTIONS;
}
