// Follows the page while a step is active, and has it evaluated at most once a frame.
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
  "data-companion-error",
  "data-companion-cancelled",
];

/** The guide's own drawing must not drive it. And a reply that streams decides nothing before its run ends. */
const IGNORED = `${LAYER}, [data-companion-running="true"] [data-agent-presentation]`;

function matters(node: EventTarget | null): boolean {
  const element = node instanceof CharacterData ? node.parentElement : node;
  return !(element instanceof Element && element.closest(IGNORED));
}

/** Gives what ends it. */
export function watchCompanionPage(guide: Guidance, page: CompanionPage): () => void {
  let frame: number | undefined;
  const evaluate = () => {
    frame = undefined;
    evaluateCompanionPage(guide, page);
  };
  const schedule = () => {
    frame ??= requestAnimationFrame(evaluate);
  };
  const observer = new MutationObserver((changes) => changes.some(({ target }) => matters(target)) && schedule());
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributeFilter: ATTRIBUTES });

  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  for (const [type, handle] of [
    ["click", handleCompanionClick],
    ["focusout", handleCompanionFocusOut],
  ] as const) {
    const listener = ({ target }: Event) => {
      if (target instanceof Node) handle(guide, page, target);
      schedule();
    };
    document.addEventListener(type, listener, options);
  }
  document.addEventListener("focusin", schedule, options);
  // A target may have slid into its place without any change of the page.
  for (const type of ["resize", "scroll", "animationend", "transitionend"]) {
    window.addEventListener(type, ({ target }) => matters(target) && schedule(), options);
  }
  evaluate();
  return () => {
    observer.disconnect();
    ended.abort();
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
}
