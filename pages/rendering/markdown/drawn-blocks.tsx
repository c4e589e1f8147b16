// Draws the blocks of a Markdown text, each as a piece of its own: a reply that grows changes its last one only. Finished texts
// take the same road, so that nothing is made anew when a reply ends.
import type { Root } from "mdast";
import { memo, useMemo, useState } from "react";
import Markdown, { type Components } from "react-markdown";
import rehypeKatex from "rehype-katex";
import type { PluggableList } from "unified";
import { GradualPart } from "../list/gradual-row.tsx";
import { BlockBoundary, PlainBlock } from "./block-boundary.tsx";
import { isTooDeep } from "./deep-text.ts";
import { createBlockCutter, MARKDOWN_GRAMMAR, readCode } from "./markdown-blocks.ts";
import { cutSections } from "./markdown-sections.ts";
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

export function DrawnBlocks(props: DrawnBlocksProps) {
  const { text } = props;
  const isPlain = useMemo(() => isTooDeep(text), [text]);
  return <BlockBoundary text={text}>{isPlain ? <PlainBlock text={text} /> : <Sections {...props} />}</BlockBoundary>;
}

function Sections({ text, ...settings }: DrawnBlocksProps) {
  const sections = useMemo(() => cutSections(prepareMarkdown(text.replace(/\r\n?/g, "\n"))), [text]);
  const isGrowing = useIsGrowing(text);
  return sections.map((section, index) => (
    // Of a long text, one sees the beginning first, or the end.
    // biome-ignore lint/suspicious/noArrayIndexKey: sections only follow one another, and a growing one stays itself
    <GradualPart key={index} isUrgent={index === 0 || index >= sections.length - 2}>
      <Section
        {...section}
        isLast={index === sections.length - 1}
        isGrowing={isGrowing && index === sections.length - 1}
        {...settings}
      />
    </GradualPart>
  ));
}

interface SectionProps extends DrawnBlocksProps {
  isLast: boolean;
  goesOn: boolean;
  isGrowing: boolean;
}

const Section = memo(({ text, isLast, goesOn, isGrowing, ...settings }: SectionProps) => {
  const [cutBlocks] = useState(createBlockCutter);
  // What others follow is final, and quicker to draw in one piece.
  const [wasLast] = useState(isLast);
  const blocks = wasLast ? cutBlocks(text) : [text];
  return blocks.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the same goes for blocks
    <TextIsGrowingContext key={index} value={isGrowing && index === blocks.length - 1}>
      <BlockBoundary text={block}>
        <DrawnBlock text={block} goesOn={goesOn && index === 0} {...settings} />
      </BlockBoundary>
    </TextIsGrowingContext>
  ));
});

/** Half a formula, as a growing reply has it, shows its source like any other text. */
const FORMULAS = [rehypeKatex, { errorColor: "currentcolor", strict: false, maxSize: 50 }];
const HTML_PLUGINS = [FORMULAS, rehypeScrollFrames] as PluggableList;

interface DrawnBlockProps extends DrawnBlocksProps {
  /** Its first element is the rest of a list or paragraph. */
  goesOn: boolean;
}

const DrawnBlock = memo(({ text, goesOn, elements, plugins = [] }: DrawnBlockProps) => {
  const code = readCode(text);
  return (
    <Markdown
      remarkPlugins={[...MARKDOWN_GRAMMAR, ...plugins, remarkHtmlParagraphs, [remarkFillCode, code?.code]]}
      rehypePlugins={goesOn ? [...HTML_PLUGINS, rehypeGoesOn] : HTML_PLUGINS}
      components={elements}
      urlTransform={transformMessageUrl}
    >
      {code ? code.opening : text}
    </Markdown>
  );
});

function rehypeGoesOn() {
  return ({ children: [rest] }: { children: { properties?: object }[] }) => {
    rest!.properties = { ...rest!.properties, dataGoesOn: "" };
  };
}

/** Of a block of code the parser sees the first line only: it says all about the others. */
function remarkFillCode(code: string | undefined) {
  return ({ children: [block] }: Root) => {
    if (code !== undefined && block?.type === "code") block.value = code;
  };
}
