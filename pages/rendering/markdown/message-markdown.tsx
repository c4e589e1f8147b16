// The one way in which pages show a formatted text: replies, thinking, what people wrote, and results that hold Markdown.
import "katex/dist/katex.min.css";
import "./markdown.css";
import { memo, useMemo, useState } from "react";
import Markdown, { type Components } from "react-markdown";
import rehypeKatex from "rehype-katex";
import type { PluggableList } from "unified";
import { classNames } from "../../ui/class-names.ts";
import { BasePathsProvider, collectBasePaths, useBasePaths } from "../chips/base-paths.tsx";
import { MarkdownImage } from "../chips/markdown-image.tsx";
import { remarkBareLinks } from "./bare-links.ts";
import { BlockBoundary } from "./block-boundary.tsx";
import { createBlockCutter, MARKDOWN_GRAMMAR } from "./markdown-blocks.ts";
import { MarkdownInlineCode, MarkdownLink, MarkdownPre } from "./markdown-elements.tsx";
import { transformMessageUrl } from "./message-urls.ts";
import { prepareMarkdown } from "./prepare-markdown.ts";
import { TextIsGrowingContext, useIsGrowing } from "./text-growth.ts";

export interface MessageMarkdownProps {
  text: string;
  className?: string;
  /** Where the relative paths of the text start, before and in place of what the surroundings say. */
  basePath?: string;
  basePaths?: readonly string[];
  /** Further plugins for the Markdown tree; always the same list. */
  plugins?: PluggableList;
}

export const MessageMarkdown = memo(DrawnMarkdown, (a, b) => {
  return a.text === b.text && a.basePath === b.basePath && a.basePaths === b.basePaths && a.plugins === b.plugins;
});

function DrawnMarkdown({ text, className, basePath, basePaths, plugins }: MessageMarkdownProps) {
  const inherited = useBasePaths();
  const folders = useMemo(() => collectBasePaths(basePath, basePaths ?? inherited), [basePath, basePaths, inherited]);
  const [cutBlocks] = useState(createBlockCutter);
  const blocks = cutBlocks(prepareMarkdown(text));
  const isGrowing = useIsGrowing(text);
  return (
    <div className={classNames("markdown reading-text", className)}>
      <BasePathsProvider basePaths={folders}>
        {blocks.map((block, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: blocks only follow one another, and a growing one stays itself
          <TextIsGrowingContext key={index} value={isGrowing && index === blocks.length - 1}>
            <BlockBoundary text={block}>
              <MarkdownBlock text={block} plugins={plugins} />
            </BlockBoundary>
          </TextIsGrowingContext>
        ))}
      </BasePathsProvider>
    </div>
  );
}

const ELEMENTS: Components = {
  a: MarkdownLink,
  img: MarkdownImage,
  pre: MarkdownPre,
  code: MarkdownInlineCode,
};

/** Half a formula, as a growing reply has it, shows its source like any other text. */
const FORMULAS: PluggableList = [[rehypeKatex, { errorColor: "currentcolor", strict: false, maxSize: 50 }]];
const OWN_PLUGINS: PluggableList = [...MARKDOWN_GRAMMAR, remarkBareLinks];

const MarkdownBlock = memo(({ text, plugins = [] }: { text: string; plugins?: PluggableList }) => (
  <Markdown
    remarkPlugins={[...OWN_PLUGINS, ...plugins]}
    rehypePlugins={FORMULAS}
    components={ELEMENTS}
    urlTransform={transformMessageUrl}
  >
    {text}
  </Markdown>
));
