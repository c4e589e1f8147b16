// Watches the page for changes, at most once per frame, to move the cards and to check whether a step is done.
import {
  type CompanionPage,
  evaluateCompanionPage,
  type Guidance,
  handleCompanionClick,
  handleCompanionFocusOut,
} from "./evaluation.ts";
import { LAYER } from "./targets.ts";

const ATTRIBUTES = [
  "class",
  "hidden",
  "aria-hidden",
  "disabled",
  "data-companion-running",
  "data-companion-asking",
  "data-companion-error",
  "data-companion-cancelled",
];

/**
 * Changes in these elements are ignored: those of the guide itself, and those of a reply that is still being written.
 */
const IGNORED = `${LAYER}, [data-companion-running="true"] [data-agent-presentation]`;

function matters(node: EventTarget | null): boolean {
  const element = node instanceof CharacterData ? node.parentElement : node;
  return !(element instanceof Element && element.closest(IGNORED));
}

/** Returns a function that stops watching. */
export function followPage(onChange: () => void): () => void {
  let frame: number | undefined;
  const schedule = () => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      onChange();
    });
  };
  const observer = new MutationObserver((changes) => changes.some(({ target }) => matters(target)) && schedule());
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributeFilter: ATTRIBUTES });

  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  for (const type of ["click", "focusin", "focusout"]) document.addEventListener(type, schedule, options);
  // These move elements without changing the document.
  for (const type of ["resize", "scroll", "animationend", "transitionend"]) {
    window.addEventListener(type, ({ target }) => matters(target) && schedule(), options);
  }
  return () => {
    observer.disconnect();
    ended.abort();
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
}

/** Watches the page for one step. Returns a function that stops watching. */
export function watchCompanionPage(guide: Guidance, page: CompanionPage): () => void {
  let isTyping = false;
  const evaluate = () => evaluateCompanionPage(guide, page, isTyping);
  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  const listen = (type: string, handle: (event: Event, target: Node) => void) =>
    document.addEventListener(type, (event) => event.target instanceof Node && handle(event, event.target), options);
  listen("click", (event, target) => {
    if (handleCompanionClick(guide, page, target) !== "held") return;
    event.preventDefault();
    event.stopPropagation();
  });
  listen("focusout", (_event, target) => handleCompanionFocusOut(guide, page, target));
  listen("keydown", () => {
    if (isTyping || !page.isTextFocused()) return;
    isTyping = true;
    evaluate();
  });
  const stopFollowing = followPage(evaluate);
  evaluate();
  return () => {
    stopFollowing();
    ended.abort();
  };
}
