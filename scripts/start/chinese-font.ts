// Sees to it that the system has a font for Chinese. The pages bring their own, but window titles, file dialogs and the PDF
// files that agents make are drawn with the system's, and many Linux machines have none.
import { execFile } from "node:child_process";
import { installSystemPackage } from "./system-packages.ts";

const PACKAGE = "fonts-noto-cjk";

export async function ensureChineseFont(): Promise<void> {
  if (!(await lacksChineseFont())) return;
  installSystemPackage(PACKAGE, "Chinese font");
  if (!(await lacksChineseFont())) return;
  console.log(`Please install a Chinese font, such as ${PACKAGE}: window titles and new PDF files need one.`);
}

/** Only when the system says so: without its font tools nothing is known. */
function lacksChineseFont(): Promise<boolean> {
  if (process.platform !== "linux") return Promise.resolve(false);
  return new Promise((resolve) => {
    execFile("fc-list", ["--quiet", ":lang=zh-cn"], (error) => resolve(error?.code === 1));
  });
}
