import { Component, type ReactNode } from "react";
import { showSigns } from "./plain-signs.ts";

interface BlockBoundaryProps {
  text: string;
  children: ReactNode;
}

/**
 * If a block can't be rendered, its text is shown instead, and all other blocks stay. It is tried again when the text
 * changes.
 */
export class BlockBoundary extends Component<BlockBoundaryProps, { failedText: string | null }> {
  override state = { failedText: null };

  static getDerivedStateFromProps({ text }: BlockBoundaryProps, state: { failedText: string | null }) {
    return state.failedText !== null && state.failedText !== text ? { failedText: null } : null;
  }

  override componentDidCatch(error: unknown): void {
    console.error("[Markdown] 无法显示一段内容:", error);
    this.setState({ failedText: this.props.text });
  }

  override render() {
    if (this.state.failedText === null) return this.props.children;
    return <PlainBlock text={this.props.text} />;
  }
}

/**
 * The browser needs much time to lay out a long line, so the text is split into pieces, if possible at the end of a
 * line.
 */
const PIECE = /[\s\S]{1,4000}[^\n]{0,4000}\n?/gu;

export const PlainBlock = ({ text }: { text: string }) => (
  <p className="whitespace-pre-wrap">
    {showSigns(text)
      .match(PIECE)
      ?.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces keep their order
        <span key={index} className="block">
          {piece}
        </span>
      ))}
  </p>
);
