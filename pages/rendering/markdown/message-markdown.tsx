// Renders all formatted texts on pages: replies, messages of people, and results that contain Markdown.
import "katex/dist/katex.min.css";
import "./markdown.css";
import "./copied-html.ts";
import { memo, useMemo } from "react";
import type { Components } from "react-markdown";
import type { PluggableList } from "unified";
import { classNames } from "../../ui/class-names.ts";
import { BasePathsProvider, collectBasePaths, useBasePaths } from "../chips/base-paths.tsx";
import { MarkdownImage } from "../chips/markdown-image.tsx";
import { DrawnBlocks } from "./drawn-blocks.tsx";
import { MarkdownInlineCode, MarkdownLink, MarkdownPre } from "./markdown-elements.tsx";

export interface MessageMarkdownProps {
  text: string;
  className?: string;
  /**
   * Where the text's relative paths start. `basePath` is tried first, and both are used instead of the surrounding
   * provider's.
   */
  basePath?: string;
  basePaths?: readonly string[];
  /** Further plugins for the Markdown tree. Always pass the same array. */
  plugins?: PluggableList;
}

const ELEMENTS: Components = {
  a: MarkdownLink,
  img: MarkdownImage,
  pre: MarkdownPre,
  code: MarkdownInlineCode,
};

export const MessageMarkdown = memo(
  ({ text, className, basePath, basePaths, plugins }: MessageMarkdownProps) => {
    const inherited = useBasePaths();
    const folders = useMemo(() => collectBasePaths(basePath, basePaths ?? inherited), [basePath, basePaths, inherited]);
    return (
      <div className={classNames("markdown reading-text", className)}>
        <BasePathsProvider basePaths={folders}>
          <DrawnBlocks text={text} elements={ELEMENTS} plugins={plugins} />
        </BasePathsProvider>
      </div>
    );
  },
  (a, b) => a.text === b.text && a.basePath === b.basePath && a.basePaths === b.basePaths && a.plugins === b.plugins,
);
