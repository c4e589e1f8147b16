// The browser's picture is drawn over the page, so no dialog or menu can cover it. It is hidden while one is open.

const DIALOGS = '[role="dialog"], [role="alertdialog"]';
const FLOATING = "[data-radix-popper-content-wrapper]";
const OVERLAYS = `${DIALOGS}, ${FLOATING}`;
const BLOCKING = `:is(${DIALOGS})[data-state="open"], ${FLOATING} [data-state="open"]:not([role="tooltip"])`;
const CHANGES = {
  subtree: true,
  childList: true,
  attributeFilter: ["data-mounted", "data-state", "data-visible", "role"],
};

export function isBlockingOverlayOpen(): boolean {
  return document.querySelector(BLOCKING) !== null;
}

/** Overlays are added to and removed from the body. The rest of the page changes constantly, so it isn't observed. */
export function watchBlockingOverlays(signal: () => void): () => void {
  const overlayObserver = new MutationObserver(signal);
  const track = (): void => {
    overlayObserver.disconnect();
    for (const overlay of document.body.querySelectorAll(OVERLAYS)) overlayObserver.observe(overlay, CHANGES);
  };
  const bodyObserver = new MutationObserver((changes) => {
    const nodes = changes.flatMap(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes]);
    const hasMissed = overlayObserver.takeRecords().length > 0;
    track();
    if (hasMissed || nodes.some(holdsOverlay)) signal();
  });
  track();
  bodyObserver.observe(document.body, { childList: true });
  return () => {
    bodyObserver.disconnect();
    overlayObserver.disconnect();
  };
}

function holdsOverlay(node: Node): boolean {
  return node instanceof Element && (node.matches(OVERLAYS) || node.querySelector(OVERLAYS) !== null);
}
