// A fenced block of code: its language, a copy button, and the code, coloured once it comes near the visible part of
// the page.
import "./code.css";
import { useAtomValue } from "jotai";
import { Check, Copy } from "lucide-react";
import {
  Children,
  type CSSProperties,
  isValidElement,
  memo,
  type ReactNode,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { sameList } from "../../state/collections.ts";
import { resolvedThemeAtom } from "../../state/theme/theme.ts";
import { cutCode, cutLine, LONGEST_COLOURED_LINE, PART_LINES } from "./code-parts.ts";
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
  const parts = cutCode(code);
  return (
    <pre ref={frame} style={colouring && { color: colouring.foreground }}>
      <code>
        {parts.map((part, index) => (
          <CodePart
            // biome-ignore lint/suspicious/noArrayIndexKey: a part is known by its place
            key={index}
            text={part}
            lines={colouring?.lines.slice(index * PART_LINES, (index + 1) * PART_LINES) ?? NO_LINES}
            mayRest={parts.length > 1}
          />
        ))}
      </code>
    </pre>
  );
}

interface CodePartProps {
  text: string;
  /** The colours that are known so far. */
  lines: HighlightedCode["lines"];
  /** The part may drop its colours and its layout while it is out of sight. */
  mayRest: boolean;
}

const NO_LINES: HighlightedCode["lines"] = [];

/** Finished parts are not drawn again while code grows below them. */
const CodePart = memo(
  ({ text, lines, mayRest }: CodePartProps) => {
    const part = useRef<HTMLSpanElement>(null);
    const isResting = useIsResting(part, mayRest);
    const textLines = text.split(/(?<=\n)/);
    return (
      <span
        ref={part}
        className={mayRest ? "code-part" : undefined}
        style={mayRest ? ({ "--lines": textLines.length } as CSSProperties) : undefined}
      >
        {isResting
          ? text
          : textLines.map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its place
              <CodeLine key={index} text={line} tokens={lines[index]} />
            ))}
      </span>
    );
  },
  (before, after) =>
    before.text === after.text && before.mayRest === after.mayRest && sameList(before.lines, after.lines),
);

/** True while the part is far from the visible area. Selected text never rests, or the selection would be lost. */
function useIsResting(part: RefObject<Element | null>, mayRest: boolean): boolean {
  const [isNear, setIsNear] = useState(false);
  useEffect(() => {
    const element = part.current!;
    const observer = new IntersectionObserver((entries) => {
      const { isIntersecting } = entries.at(-1)!;
      if (isIntersecting || !getSelection()?.containsNode(element, true)) setIsNear(isIntersecting);
    }, NEAR_VIEW);
    observer.observe(element);
    return () => observer.disconnect();
  }, [part]);
  return mayRest && !isNear;
}

interface CodeLineProps {
  /** With its newline. */
  text: string;
  tokens: readonly CodeToken[] | undefined;
}

const CodeLine = memo(({ text, tokens = [] }: CodeLineProps) => {
  if (text.length > LONGEST_COLOURED_LINE) return <LongLine text={text} />;
  // The colours may belong to an older text of this line, while the code is growing.
  const known = tokens.map(({ content }) => content).join("");
  const isCurrent = text.startsWith(known);
  return (
    <span>
      {isCurrent &&
        tokens.map(({ content, color }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a token is known by its place
          <span key={index} style={{ color }}>
            {content}
          </span>
        ))}
      {isCurrent ? text.slice(known.length) : text}
    </span>
  );
});

function LongLine({ text }: { text: string }) {
  return (
    <span>
      {cutLine(text.replace("\n", "")).map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place
        <span key={index} className="line-piece" style={{ "--length": piece.length } as CSSProperties}>
          {piece}
        </span>
      ))}
      {text.endsWith("\n") && "\n"}
    </span>
  );
}

/** The second margin is that of the list in which a message scrolls. */
const NEAR_VIEW = { rootMargin: "200px 0px", scrollMargin: "200px 0px" };

/** True for good once the element has come near the visible part of the page. */
function useWasNearView(element: RefObject<Element | null>): boolean {
  const [wasNear, setWasNear] = useState(false);
  useEffect(() => {
    if (wasNear) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setWasNear(true),
      NEAR_VIEW,
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [wasNear, element]);
  return wasNear;
}

/** The latest colours. While the code grows, they are updated in steps. */
function useColouring(code: string, language: string, isWanted: boolean): HighlightedCode | undefined {
  const [colouring, setColouring] = useState<HighlightedCode>();
  const theme = useAtomValue(resolvedThemeAtom) === "dark" ? "github-dark" : "github-light";
  const growing = useMemo(() => createGrowingCode(theme, setColouring), [theme]);
  useEffect(() => {
    if (isWanted) growing.show(code, language);
  }, [code, language, isWanted, growing]);
  useEffect(() => growing.stop, [growing]);
  return colouring;
}
