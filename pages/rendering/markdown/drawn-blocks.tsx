// Draws the blocks of a Markdown text, each as a piece of its own: a reply that grows changes its last one only. Finished texts
// take the same road, so that nothing is made anew when a reply ends.
import type { Root } from "mdast";
import { memo, useState } from "react";
import Markdown, { type Components } from "react-markdown";
import rehypeKatex from "rehype-katex";
import type { PluggableList } from "unified";
import { BlockBoundary } from "./block-boundary.tsx";
import { createBlockCutter, MARKDOWN_GRAMMAR, readCode } from "./markdown-blocks.ts";
import { transformMessageUrl } from "./message-urls.ts";
import { prepareMarkdown } from "./prepare-markdown.ts";
import { rehypeScrollFrames } from "./scroll-frames.ts";
import { TextIsGrowingContext, useIsGrowing } from "./text-growth.ts";
import { remarkHtmlParagraphs } from "./text-nodes.ts";

interface DrawnBlocksProps {
  text: string;
  /** In place of the plain HTML elements; always the same record. */
  elements: Components;
  /** For the Markdown tree, after the grammar; always the same list. */
  plugins?: PluggableList;
}

export function DrawnBlocks({ text, elements, plugins }: DrawnBlocksProps) {
  const [cutBlocks] = useState(createBlockCutter);
  const blocks = cutBlocks(prepareMarkdown(text));
  const isGrowing = useIsGrowing(text);
  return blocks.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: blocks only follow one another, and a growing one stays itself
    <TextIsGrowingContext key={index} value={isGrowing && index === blocks.length - 1}>
      <BlockBoundary text={block}>
        <DrawnBlock text={block} elements={elements} plugins={plugins} />
      </BlockBoundary>
    </TextIsGrowingContext>
  ));
}

/** Half a formula, as a growing reply has it, shows its source like any other text. */
const FORMULAS = [rehypeKatex, { errorColor: "currentcolor", strict: false, maxSize: 50 }];
const HTML_PLUGINS = [FORMULAS, rehypeScrollFrames] as PluggableList;

const DrawnBlock = memo(({ text, elements, plugins = [] }: DrawnBlocksProps) => {
  const code = readCode(text);
  return (
    <Markdown
      remarkPlugins={[...MARKDOWN_GRAMMAR, ...plugins, remarkHtmlParagraphs, [remarkFillCode, code?.code]]}
      rehypePlugins={HTML_PLUGINS}
      components={elements}
      urlTransform={transformMessageUrl}
    >
      {code ? code.opening : text}
    </Markdown>
  );
});

/** Of a block of code the parser sees the first line only: it says all about the others. */
function remarkFillCode(code: string | undefined) {
  return ({ children: [block] }: Root) => {
    if (code !== undefined && block?.type === "code") block.value = code;
  };
}
