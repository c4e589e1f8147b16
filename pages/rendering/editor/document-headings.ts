// Finds the headings in a scrolling element, and the one at which the reader is.
import { type RefObject, useEffect, useState } from "react";
import { createHeadingIds, HEADINGS } from "./heading-ids.ts";

export interface DocumentHeading {
  id: string;
  level: number;
  text: string;
  element: HTMLElement;
}

type Container = RefObject<HTMLElement | null>;

/** When to look for headings again, because some content is rendered later. */
const LATER_PASSES_MS = [0, 240, 600];
const REST_MS = 120;

export function useDocumentHeadings(containerRef: Container, contentKey: string, enabled: boolean): DocumentHeading[] {
  const [headings, setHeadings] = useState<DocumentHeading[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again for new content
  useEffect(() => {
    const container = enabled ? containerRef.current : null;
    const collect = () => {
      const found = container ? collectHeadings(container) : [];
      setHeadings((known) => (areSame(known, found) ? known : found));
    };
    collect();
    if (!container) return;
    const passes = LATER_PASSES_MS.map((delay) => setTimeout(collect, delay));
    let timer: ReturnType<typeof setTimeout>;
    let frame = 0;
    const observer = new MutationObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        cancelAnimationFrame(frame);
        frame = requestAnimationFrame(collect);
      }, REST_MS);
    });
    observer.observe(container, { subtree: true, childList: true });
    return () => {
      observer.disconnect();
      for (const pending of [...passes, timer]) clearTimeout(pending);
      cancelAnimationFrame(frame);
    };
  }, [containerRef, contentKey, enabled]);
  return headings;
}

function collectHeadings(container: HTMLElement): DocumentHeading[] {
  const elements = [...container.querySelectorAll<HTMLElement>(HEADINGS)];
  const idFor = createHeadingIds(elements.map(({ id }) => id));
  return elements.flatMap((element) => {
    const text = element.textContent.trim();
    if (!text) return [];
    const id = element.id || idFor(text);
    // An editor would treat a new id as an edit. A read-only editor gives its headings their ids itself.
    if (!element.id && !element.isContentEditable) element.id = id;
    return { id, level: Number(element.tagName[1]), text, element };
  });
}

const FIELDS = ["element", "id", "level", "text"] as const;

const areSame = (a: DocumentHeading[], b: DocumentHeading[]) =>
  a.length === b.length && a.every((heading, index) => FIELDS.every((field) => heading[field] === b[index]![field]));

export function useActiveHeading(containerRef: Container, headings: DocumentHeading[]): string | null {
  const [active, setActive] = useState<string | null>(null);
  useEffect(() => {
    const container = containerRef.current;
    if (!container || headings.length === 0) return setActive(null);
    const nearTop = new Set<Element>();
    const choose = () => {
      const edge = container.getBoundingClientRect().top + 1;
      // A heading in a closed block isn't visible and has no position.
      const isAbove = ({ element }: DocumentHeading) =>
        element.checkVisibility() && element.getBoundingClientRect().top <= edge;
      setActive(
        (headings.find(({ element }) => nearTop.has(element)) ?? headings.findLast(isAbove) ?? headings[0]!).id,
      );
    };
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) nearTop[isIntersecting ? "add" : "delete"](target);
        choose();
      },
      { root: container, rootMargin: "0px 0px -70% 0px" },
    );
    for (const { element } of headings) observer.observe(element);
    // A fast scroll may pass headings without the observer noticing.
    container.addEventListener("scrollend", choose);
    choose();
    return () => {
      observer.disconnect();
      container.removeEventListener("scrollend", choose);
    };
  }, [containerRef, headings]);
  return active;
}
