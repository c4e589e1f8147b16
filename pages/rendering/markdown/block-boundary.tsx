import { Component, type ReactNode } from "react";
import { showSigns } from "./plain-signs.ts";

interface BlockBoundaryProps {
  text: string;
  children: ReactNode;
}

/** A block that fails while it is drawn shows its text, and the others stay. New text gets a new try. */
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
 * The browser takes long to lay out a long line: such a text stands in pieces, each with the end of its line if that is
 * near.
 */
const PIECE = /[\s\S]{1,4000}[^\n]{0,4000}\n?/gu;

export const PlainBlock = ({ text }: { text: string }) => (
  <p className="whitespace-pre-wrap">
    {showSigns(text)
      .match(PIECE)
      ?.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces only follow one another
        <span key={index} className="block">
          {piece}
        </span>
      ))}
  </p>
);
