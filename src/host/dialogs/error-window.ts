// Shows an error on desktops without a program for dialogs: in a small window of a browser that is started only for
// this.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../browser/find.ts";
import { startBrowser } from "../browser/process.ts";

/** Resolves when the person has closed the window. */
export async function showErrorWindow(title: string, message: string): Promise<void> {
  const program = findBrowser();
  if (!program) throw new Error("没有找到可用的浏览器。");
  const text = (value: string): string => value.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const page = `<!doctype html><meta charset="utf-8"><title>${text(title)}</title>
    <style>body { font: 14px/1.6 sans-serif; margin: 24px } pre { font: inherit; white-space: pre-wrap }</style>
    <h3>${text(title)}</h3><pre>${text(message)}</pre>`;
  try {
    await showPage(program, page, tmpdir());
  } catch (error) {
    if (process.platform !== "linux") throw error;
    // In case the error is a full disk, a folder in memory is tried as well.
    await showPage(program, page, "/dev/shm");
  }
}

async function showPage(program: string, page: string, place: string): Promise<void> {
  const profileFolder = await mkdtemp(join(place, "velmora-error-"));
  try {
    const browser = startBrowser({
      program,
      profileFolder,
      logFile: join(profileFolder, "browser.log"),
      app: `data:text/html;charset=utf-8,${encodeURIComponent(page)}`,
      headless: false,
      openPort: false,
      hosts: [],
    });
    await new Promise<void>((resolve) => browser.client.onEnd(resolve));
    await browser.end();
  } finally {
    await rm(profileFolder, { recursive: true, force: true });
  }
}
