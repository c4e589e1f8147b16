// Tells why the program doesn't run: in the terminal, and in a window to whoever has started it from an icon.
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createDialogs } from "../../src/host/dialogs/dialogs.ts";
import { createSystemDialogs } from "../../src/host/dialogs/system-dialogs.ts";
import { runProgram } from "../../src/host/run-program.ts";
import { hasScreen } from "../../src/host/screen.ts";
import { findDataRoot } from "../../src/main/lib/storage/data-root.mjs";

/** With less room than this, not even the service's database opens. */
const NEEDED_BYTES = 64 * 1024;

/** Returns when the person has closed the window. */
export async function tellFailedStart(error: unknown, { inWindow }: { inWindow: boolean }): Promise<void> {
  const { cause } = error as Error;
  const fault = await findFaultOfFolder();
  const message = findRefusedPath(error) ?? (await explain(error));
  if (!inWindow || !hasScreen()) {
    console.error(fault ?? message);
    return;
  }
  // The terminal has had the cause already.
  const text = fault ?? (typeof cause === "string" && cause ? cause : message);
  const dialogs = createDialogs({ page: () => null }, createSystemDialogs(process.platform, runProgram));
  // Prints it first, which has to do where no window can be opened.
  await dialogs.errorBox("Velmora", text).catch(() => {});
}

/** A data folder that can't be written shows in many ways, of which few say so. */
async function findFaultOfFolder(): Promise<string | undefined> {
  const { root } = findDataRoot();
  const probe = join(root, `start-${process.pid}.probe`);
  try {
    mkdirSync(root, { recursive: true, mode: 0o700 });
    try {
      writeFileSync(probe, Buffer.alloc(NEEDED_BYTES));
    } finally {
      rmSync(probe, { force: true });
    }
  } catch (error) {
    // The folder is made where it is missing, unless it is a link that leads nowhere.
    const isAway = (error as NodeJS.ErrnoException).code === "ENOENT";
    const reason = isAway ? "找不到数据文件夹，它所在的磁盘可能没有连接" : await explain(error);
    return `${reason}。\n数据文件夹：${root}\n解决之后，请再启动一次 Velmora。`;
  }
}

/** With a sound data folder, it is another place that lacks a right, such as a folder that an administrator has made. */
function findRefusedPath(error: unknown): string | undefined {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const { code = "", path } = cause as NodeJS.ErrnoException;
    if (path && ["EACCES", "EROFS"].includes(code)) return `Velmora 没有权限使用这个位置，请检查它的权限：\n${path}`;
  }
}

/** An installed build links the packages that this needs at its first start, which a full disk prevents, too. */
async function explain(error: unknown): Promise<string> {
  const explained = import("../../src/main/lib/storage/write-failure.ts");
  return explained.then(
    ({ explainWriteFailure }) => explainWriteFailure(error),
    () => (error as Error).message,
  );
}
