// The components for links and code in a message: chips for files and mentions, code blocks and diagrams.
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import {
  Children,
  type ComponentProps,
  cloneElement,
  isValidElement,
  type MouseEvent,
  type ReactElement,
  use,
  useEffect,
  useRef,
  useState,
} from "react";
import { useBasePaths, useFileNameMap } from "../chips/base-paths.tsx";
import { FileLinkChip } from "../chips/file-link-chip.tsx";
import { useFileResolution } from "../chips/file-resolution.ts";
import { BrowserLinkMenu } from "../chips/link-menu.tsx";
import { MentionChip } from "../chips/mention-chip.tsx";
import { CodeBlock } from "../code/code-block.tsx";
import { detectCodeLanguage, getDetectedLanguage } from "../code/detect-language.ts";
import { textOf } from "../code/text-of.ts";
import { isDiagramCode, mayBeDiagramClass } from "../diagrams/diagram-source.ts";
import { MermaidBlock } from "../diagrams/mermaid-block.tsx";
import {
  isAbsoluteFilePath,
  isRelativeFileLink,
  isRelativeFilePath,
  isRelativeLink,
  lastSegment,
  splitLineSuffix,
} from "./file-paths.ts";
import { parseMentionUrl } from "./message-urls.ts";
import { TextIsGrowingContext } from "./text-growth.ts";

export function MarkdownLink({ href = "", children }: ComponentProps<"a">) {
  const mention = parseMentionUrl(href);
  if (mention) return <MentionChip {...mention} />;
  const target = decodePercent(href);
  const isPath = isAbsoluteFilePath(target);
  if ((isPath && hasExtension(target)) || isRelativeFileLink(target)) return <FileLinkChip filePath={target} />;
  const link = <WebLink target={href}>{children}</WebLink>;
  return isPath || isRelativeLink(target) ? <PossibleFile path={target}>{link}</PossibleFile> : link;
}

/** A path without one mostly leads to a folder, which must not be called a missing file. */
const hasExtension = (path: string) => lastSegment(splitLineSuffix(path).path).includes(".");

/** Opens web addresses in the system's browser. A link never replaces the page, with any mouse button. */
export function WebLink({ target, children }: { target: string; children: ComponentProps<"a">["children"] }) {
  const isWeb = /^https?:\/\//i.test(target);
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (!isWeb || event.button > 1) return;
    pageBridge.openExternal(target).catch((error) => console.error("[Markdown] 打开链接失败:", error));
  };
  const link = (
    <a href={isWeb ? target : undefined} title={target} draggable={false} onClick={open} onAuxClick={open}>
      {children}
    </a>
  );
  return isWeb ? <BrowserLinkMenu url={target}>{link}</BrowserLinkMenu> : link;
}

type CodeElement = ReactElement<{ className?: string; children?: ComponentProps<"code">["children"] }>;

export function MarkdownPre({ children }: ComponentProps<"pre">) {
  const code = Children.toArray(children).find((child) => isValidElement(child)) as CodeElement | undefined;
  if (!code) return <CodeBlock>{children}</CodeBlock>;
  const { className = "" } = code.props;
  const text = textOf(code).replace(/\r\n?/g, "\n").replace(/\n$/, "");
  if (mayBeDiagramClass(className) && isDiagramCode(className, text)) return <MermaidBlock code={text} />;
  if (/\blanguage-/.test(className)) return <CodeBlock>{code}</CodeBlock>;
  return <UnlabelledCode code={code} text={text} />;
}

function UnlabelledCode({ code, text }: { code: CodeElement; text: string }) {
  const isGrowing = use(TextIsGrowingContext);
  const [, setDetected] = useState("");
  const language = getDetectedLanguage(text);
  useEffect(() => {
    if (!isGrowing && language === undefined) void detectCodeLanguage(text).then(setDetected);
  }, [isGrowing, language, text]);
  const className = language && language !== "text" ? `${code.props.className ?? ""} language-${language}` : undefined;
  return <CodeBlock>{className ? cloneElement(code, { className }) : code}</CodeBlock>;
}

export function MarkdownInlineCode({ className, children }: ComponentProps<"code">) {
  const basePaths = useBasePaths();
  const fileNames = useFileNameMap();
  if (className || typeof children !== "string") return <code className={className}>{children}</code>;
  if (isAbsoluteFilePath(children)) {
    if (hasExtension(children)) return <FileLinkChip filePath={children.trim()} />;
    return (
      <PossibleFile path={children}>
        <code>{children}</code>
      </PossibleFile>
    );
  }
  if (basePaths.length === 0 || !isRelativeFileLink(children)) return <code>{children}</code>;
  const { path, suffix } = splitLineSuffix(children);
  // Only a name without a folder is looked up among the files of the turn. All other paths are used as they are.
  const known = fileNames?.get(path);
  const fullPath = known ? known + suffix : children.trim();
  if (known || isRelativeFilePath(children)) return <FileLinkChip filePath={fullPath} />;
  // People's own files have names such as "预算（第 4 稿）.xlsx", and so may other texts.
  return (
    <PossibleFile path={fullPath}>
      <code>{children}</code>
    </PossibleFile>
  );
}

/**
 * For text that may be a path. If no such file exists, as for a folder or an address such as "/api/users", the whole
 * text is shown, because its last part alone would be misleading.
 */
function PossibleFile({ path, children }: { path: string; children: ReactElement }) {
  const place = useRef<HTMLElement>(null);
  const { resolved } = useFileResolution(splitLineSuffix(path).path, useBasePaths(), place);
  return resolved ? <FileLinkChip filePath={path.trim()} /> : <span ref={place}>{children}</span>;
}
