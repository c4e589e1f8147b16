// Makes a page in a browser behave like an application's window: it reports its focus and size to the core, doesn't
// open other addresses, and disables functions that only make sense in a browser. The text of this function is sent to
// pages.
import type { FromPage, PageState } from "./messages.ts";

export function behaveLikeWindow(tell: (message: FromPage) => void, driven: boolean): void {
  /** How long to wait for a navigation to begin. If the page is still there after that, it stays. */
  const LEAVING_MS = 1000;
  let leaving = false;

  const states: [target: EventTarget, event: string, state: () => PageState][] = [
    [window, "load", () => "loaded"],
    // If the page has the focus from the beginning, there is no event for it.
    [window, "load", () => (document.hasFocus() ? "focus" : "blur")],
    [window, "focus", () => "focus"],
    [window, "blur", () => "blur"],
    [window, "resize", () => "resized"],
    [document, "visibilitychange", () => (document.hidden ? "hidden" : "shown")],
  ];
  for (const [target, event, state] of states) target.addEventListener(event, () => tell(["state", state()]));

  function openOutside(url: string): void {
    if (driven) tell(["leave", url]);
    else window.open(url, "_blank", "noopener");
  }

  navigation.addEventListener("navigate", (event) => {
    if (event.destination.sameDocument || event.downloadRequest !== null) return;
    if (new URL(event.destination.url).origin === location.origin) {
      leaving = true;
      setTimeout(() => (leaving = false), LEAVING_MS);
    } else if (event.cancelable) {
      event.preventDefault();
      openOutside(event.destination.url);
    }
  });
  if (!driven) return;

  // This makes the browser ask before the page is closed. The core answers that question, and can prevent the close.
  // Reloads and links are allowed.
  addEventListener("beforeunload", (event) => {
    if (!leaving) event.preventDefault();
  });

  window.open = (url) => {
    if (url) openOutside(new URL(url, location.href).href);
    return null;
  };
  const onLink = (event: MouseEvent): void => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    const opensWindow =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link?.target === "_blank";
    if (event.defaultPrevented || !link?.href || link.hasAttribute("download") || !opensWindow) return;
    event.preventDefault();
    openOutside(link.href);
  };
  addEventListener("click", onLink);
  addEventListener("auxclick", onLink);

  addEventListener("keydown", (event) => {
    const reloads = event.key === "F5" || ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "r");
    if (event.defaultPrevented || !reloads) return;
    event.preventDefault();
    location.reload();
  });

  // Shortcuts for functions of the browser: tabs, printing, saving, history, search and tools. Shortcuts for editing
  // still work.
  const isMac = navigator.platform.startsWith("Mac");
  addEventListener("keydown", (event) => {
    const letters = event.shiftKey ? /^([abcdgijmnopt]|delete)$/i : /^[defghjklnopstu]$/i;
    const isCommand = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey && letters.test(event.key);
    const navigates = !isMac && event.altKey && /^(ArrowLeft|ArrowRight|Home)$/.test(event.key);
    if (isCommand || navigates || /^F(1|3|6|7|12)$/.test(event.key)) event.preventDefault();
  });

  addEventListener("contextmenu", (event) => {
    const target = event.composedPath()[0];
    const editable =
      target instanceof HTMLInputElement ||
      target instanceof HTMLTextAreaElement ||
      (target instanceof HTMLElement && target.isContentEditable);
    if (!editable) event.preventDefault();
  });

  // If a file is dropped where nothing handles it, the browser would open it instead of the page.
  for (const type of ["dragover", "drop"] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = "none";
    });
  }
}
