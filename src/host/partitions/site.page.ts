// Reports what a site's picture doesn't show, such as the cursor. The text of this function runs in every frame in a
// separate context, so it must not use anything outside itself except for types.
import type { SiteCommand, SiteReport } from "./picture-messages.ts";

export function watchSite(report: (report: SiteReport) => void): (command: SiteCommand) => unknown {
  let title = "";
  let openList: HTMLSelectElement | null = null;

  function tellTitle(): void {
    if (document.title === title) return;
    title = document.title;
    report({ kind: "title", title });
  }
  if (self === top) {
    // Observes only the head, because many pages change their body all the time.
    addEventListener("DOMContentLoaded", () => {
      const changes = { subtree: true, childList: true, characterData: true };
      if (document.head) new MutationObserver(tellTitle).observe(document.head, changes);
      tellTitle();
    });
  }

  /** Listens only to events of the person or the agent, and not to those that a site has created itself. */
  function hear<Name extends keyof WindowEventMap>(
    name: Name,
    listener: (event: WindowEventMap[Name], target: Element) => void,
  ): void {
    const onEvent = (event: WindowEventMap[Name]): void => {
      const [target] = event.composedPath();
      if (event.isTrusted && target instanceof Element) listener(event, target);
    };
    addEventListener(name, onEvent, { capture: true });
  }

  hear("pointerover", (_event, target) => {
    const { cursor } = getComputedStyle(target);
    const isText = target.matches(":read-write");
    const shown = cursor === "auto" && isText ? "text" : cursor;
    // Returns only the keyword, since the window's page would otherwise load the address of a cursor's picture.
    report({ kind: "cursor", cursor: /[\w-]+$/.exec(shown)?.[0] ?? "auto" });
  });
  hear("keydown", (event, target) => {
    if (event.ctrlKey || event.metaKey) report({ kind: "focus" });
    if (event.key === " " || event.key === "F4" || (event.altKey && event.key === "ArrowDown"))
      offerList(event, target);
  });
  hear("mousedown", (event, target) => {
    report({ kind: "focus" });
    if (event.button === 0) offerList(event, target);
  });

  function offerList(event: MouseEvent | KeyboardEvent, select: Element): void {
    if (!(select instanceof HTMLSelectElement) || select.multiple || select.size > 1 || select.disabled) return;
    event.preventDefault();
    select.focus();
    openList = select;
    const { left, bottom, width } = select.getBoundingClientRect();
    const { clientX = left, clientY = bottom } = event as Partial<MouseEvent>;
    const options = [...select.options].map((option) => ({
      label: option.label,
      group: option.closest("optgroup")?.label ?? "",
      disabled: option.matches(":disabled") || Boolean(option.hidden),
    }));
    report({ kind: "list", options, selected: select.selectedIndex, x: left - clientX, y: bottom - clientY, width });
  }

  function choose(index: number): void {
    if (!openList || openList.selectedIndex === index) return;
    openList.selectedIndex = index;
    for (const type of ["input", "change"]) openList.dispatchEvent(new Event(type, { bubbles: true, composed: true }));
  }

  function readSelection(): string {
    let field = document.activeElement;
    while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
    if (field instanceof HTMLInputElement && field.type === "password") return "";
    return String(getSelection() ?? "");
  }

  return (command) => (command.kind === "choose" ? choose(command.index) : readSelection());
}
