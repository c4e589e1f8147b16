// Gives files to a page, after the person has allowed it. They are asked when it is known that the page wants files.
import { basename } from "node:path";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { FileWish } from "../../../host/partitions/contract.ts";
import { clickRef, perform } from "./input.ts";
import type { AgentCall, Browser, Tab } from "./model.ts";
import { quotable } from "./rules/page-elements.ts";
import { isAuthorizedPreviewProtocol } from "./rules/previews.ts";
import { assertUploadPaths } from "./rules/uploads.ts";
import { withBrowserCdpTimeout } from "./time-limits.ts";

/** How long a page may take from the click to its wish for files. */
const CHOOSER_LIMIT_MS = 3000;
const NAME_LENGTH = 200;

/** True if the person allows it. */
export type ConfirmUpload = (question: string, signal?: AbortSignal) => Promise<boolean>;

/** Only chooses the files. Many pages send them at once, others with their form. */
export async function upload(
  browser: Browser,
  sessionId: string,
  { ref, paths, confirm }: { ref: string; paths: string[]; confirm: ConfirmUpload },
  call: AgentCall = {},
) {
  return perform(browser, sessionId, call, "upload", async (operation) => {
    const files = await assertUploadPaths(browser.configs.get(sessionId).allowedRoots, paths);
    const wish = await openChooser(operation.tab, () => clickRef(operation, ref), operation.signal);
    if (files.length > 1 && !wish.isMultiple) throw new Error("这里一次只能选择一个文件。");

    const names = files.map((file) => `「${quotable(basename(file), NAME_LENGTH)}」`).join("、");
    const site = await wish.site();
    if (!(await confirm(`允许把${names}交给${nameSite(site)}吗？`, operation.signal))) throw new Error(HALTED.refused);
    if ((await wish.site().catch(() => null)) !== site) {
      throw new Error("等待确认时网页已经换了，文件没有交出。请重新观察页面。");
    }
    if (!(await wish.choose(files)))
      throw new Error("浏览器没有接受这个文件，网页没有收到。可以换成英文文件名再试一次。");
    return `已选择 ${files.length} 个上传文件（文件名已脱敏）`;
  });
}

/** Clicks on a file input, or on the page's own button. */
async function openChooser(tab: Tab, click: () => Promise<unknown>, signal?: AbortSignal): Promise<FileWish> {
  const { promise, resolve } = Promise.withResolvers<FileWish>();
  const off = tab.view.on("file-chooser", resolve);
  try {
    await click();
    return await withBrowserCdpTimeout(() => promise, "文件选择", CHOOSER_LIMIT_MS, signal);
  } catch (error) {
    if (signal?.aborted || !(error instanceof Error) || error.name !== "BrowserCdpTimeoutError") throw error;
    throw new Error("点击它之后，网页没有要求选择文件。请重新观察，找到上传按钮或文件选择控件。", { cause: error });
  } finally {
    off();
    tab.session.notes.length = 0;
  }
}

/** Never by its title, which can be that of any other site. */
function nameSite(origin: string): string {
  if (isAuthorizedPreviewProtocol(origin)) return "本机的预览网页";
  const host = URL.parse(origin)?.host;
  return host ? `网站 ${host} ` : "一个来历不明的网页";
}
