// A block of code with its language and a copy button. The code gets its colours shortly before it becomes visible.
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
  /** The text that the copy button copies. */
  source: string;
  /** The beginning of the log message if copying fails. */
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
          {/* Always live, it would be read with each new block. Not atomic, only its new character might be read. */}
          <span aria-live={copied ? "polite" : "off"} aria-atomic>
            {copied ? "已复制" : "复制"}
          </span>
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
            // biome-ignore lint/suspicious/noArrayIndexKey: a part is identified by its index
            key={index}
            text={part}
            lines={colouring?.lines.slice(index * PART_LINES, (index + 1) * PART_LINES) ?? NO_LINES}
            mayBePlain={parts.length > 1}
          />
        ))}
      </code>
    </pre>
  );
}

interface CodePartProps {
  text: string;
  /** The colours that are already known. There may be fewer lines than in the text. */
  lines: HighlightedCode["lines"];
  /** Whether the part may drop its colours and layout while it isn't visible. */
  mayBePlain: boolean;
}

const NO_LINES: HighlightedCode["lines"] = [];

/** Finished parts aren't rendered again while code is added below them. */
const CodePart = memo(
  ({ text, lines, mayBePlain }: CodePartProps) => {
    const part = useRef<HTMLSpanElement>(null);
    const isNear = useIsNear(part);
    const textLines = text.split(/(?<=\n)/);
    return (
      <span
        ref={part}
        className={mayBePlain ? "code-part" : undefined}
        style={mayBePlain ? ({ "--lines": textLines.length } as CSSProperties) : undefined}
      >
        {mayBePlain && !isNear
          ? text
          : textLines.map((line, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a line is identified by its index
              <CodeLine key={index} text={line} tokens={lines[index]} />
            ))}
      </span>
    );
  },
  (before, after) =>
    before.text === after.text && before.mayBePlain === after.mayBePlain && sameList(before.lines, after.lines),
);

/**
 * True while the part is near the visible area. It stays true while the part contains selected text, because the
 * selection would be lost.
 */
function useIsNear(part: RefObject<Element | null>): boolean {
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
  return isNear;
}

interface CodeLineProps {
  /** Includes the newline. */
  text: string;
  tokens: readonly CodeToken[] | undefined;
}

const CodeLine = memo(({ text, tokens = [] }: CodeLineProps) => {
  if (text.length > LONGEST_COLOURED_LINE) return <LongLine text={text} />;
  // While the code grows, the colours may belong to an earlier text of this line.
  const known = tokens.map(({ content }) => content).join("");
  const isCurrent = text.startsWith(known);
  return (
    <span>
      {isCurrent &&
        tokens.map(({ content, color }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a token is identified by its index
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
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is identified by its index
        <span key={index} className="line-piece" style={{ "--length": piece.length } as CSSProperties}>
          {piece}
        </span>
      ))}
      {text.endsWith("\n") && "\n"}
    </span>
  );
}

/** The first margin counts if the page scrolls, the second one if a list within it does. */
const NEAR_VIEW = { rootMargin: "200px 0px", scrollMargin: "200px 0px" };

/** Becomes true when the element comes near the visible area, and stays so. */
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

/** Returns the latest colours. They are updated in steps while the code grows. */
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
