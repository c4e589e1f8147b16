/** Used for animations in scripts. CSS animations are disabled by the style sheet. */
export function prefersReducedMotion(): boolean {
  return globalThis.matchMedia?.("(prefers-reduced-motion: reduce)").matches ?? false;
}
