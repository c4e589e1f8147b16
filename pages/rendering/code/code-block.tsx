// A fenced block of code: its language, a copy button, and the code, coloured once it comes near the visible part of the page.
import "./code.css";
import { Check, Copy } from "lucide-react";
import { Children, isValidElement, memo, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { useCopy } from "./copy-text.ts";
import { type CodeToken, createGrowingCode, type HighlightedCode } from "./highlighter.ts";
import { getLanguageDisplayName } from "./languages.ts";
import { textOf } from "./text-of.ts";

export function CodeBlock({ children }: { children?: ReactNode }) {
  const element = Children.toArray(children).find((child) => isValidElement<{ className?: string }>(child));
  const className = isValidElement<{ className?: string }>(element) ? element.props.className : undefined;
  const language = /(?:^|\s)language-(\S+)/.exec(className ?? "")?.[1] ?? "";
  const code = textOf(element ?? children).replace(/\n$/, "");
  return (
    <CodeFrame label={getLanguageDisplayName(language)} source={code} failure="[CodeBlock] 复制失败:">
      <ColouredCode code={code} language={language || "text"} />
    </CodeFrame>
  );
}

interface CodeFrameProps {
  label: string;
  /** What the copy button copies. */
  source: string;
  /** Begins the log line of a failed copy. */
  failure: string;
  controls?: ReactNode;
  children: ReactNode;
}

export function CodeFrame({ label, source, failure, controls, children }: CodeFrameProps) {
  const [copied, copy] = useCopy(source, failure);
  return (
    <figure className="code-frame">
      <figcaption>
        <span className="mr-auto">{label}</span>
        {controls}
        <button type="button" onClick={copy}>
          {copied ? <Check /> : <Copy />}
          <span aria-live="polite">{copied ? "已复制" : "复制"}</span>
        </button>
      </figcaption>
      {children}
    </figure>
  );
}

function ColouredCode({ code, language }: { code: string; language: string }) {
  const frame = useRef<HTMLPreElement>(null);
  const colouring = useColouring(code, language, useWasNearView(frame));
  return (
    <pre ref={frame} style={colouring && { color: colouring.foreground }}>
      <code>
        {code.split("\n").map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its place
          <CodeLine key={index} text={line} tokens={colouring?.lines[index]} isFirst={index === 0} />
        ))}
      </code>
    </pre>
  );
}

interface CodeLineProps {
  text: string;
  tokens: readonly CodeToken[] | undefined;
  isFirst: boolean;
}

/** Finished lines keep their tokens, and are not drawn again while code grows below them. */
const CodeLine = memo(({ text, tokens = [], isFirst }: CodeLineProps) => {
  // The colours may be those of a moment ago.
  const known = tokens.map(({ content }) => content).join("");
  const isCurrent = text.startsWith(known);
  return (
    <>
      {!isFirst && "\n"}
      <span>
        {isCurrent &&
          tokens.map(({ content, color }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: so is a token
            <span key={index} style={{ color }}>
              {content}
            </span>
          ))}
        {isCurrent ? text.slice(known.length) : text}
      </span>
    </>
  );
});

const MARGIN_PX = 200;

/** True for good once the element has come near the visible part of the page. */
function useWasNearView(element: RefObject<Element | null>): boolean {
  const [wasNear, setWasNear] = useState(false);
  useEffect(() => {
    if (wasNear) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setWasNear(true),
      {
        rootMargin: `${MARGIN_PX}px 0px`,
      },
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [wasNear, element]);
  return wasNear;
}

/** The colours of the newest code that has any. While it grows, they follow in steps. */
function useColouring(code: string, language: string, isWanted: boolean): HighlightedCode | undefined {
  const [colouring, setColouring] = useState<HighlightedCode>();
  const [growing] = useState(() => createGrowingCode(setColouring));
  useEffect(() => {
    if (isWanted) growing.show(code, language);
  }, [code, language, isWanted, growing]);
  useEffect(() => growing.stop, [growing]);
  return colouring;
}
