// Shows notifications of the system through a page.
import type { BrowserAccess } from "./browser/access.ts";
import type { Notify } from "./host.ts";

export function createNotify(browser: Pick<BrowserAccess, "page">): Notify {
  return {
    available: () => browser.page() !== null,
    async show({ title, body, silent = false }, onClick) {
      const page = browser.page();
      if (!page) return console.warn("[host] no page is open that could show a notice.");
      const end = page.run(`(async () => {
        if ((await Notification.requestPermission()) !== "granted") throw new Error("not allowed");
        const notice = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body, silent })});
        return new Promise((resolve, reject) => {
          notice.onclick = () => resolve("click");
          notice.onclose = () => resolve("close");
          notice.onerror = () => reject(new Error("not shown"));
        });
      })()`);
      try {
        if ((await end) === "click") onClick?.();
      } catch (error) {
        console.warn("[host] a notice could not be followed:", (error as Error).message);
      }
    },
  };
}
