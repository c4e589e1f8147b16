import { Component, type ReactNode } from "react";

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

export const PlainBlock = ({ text }: { text: string }) => <p className="whitespace-pre-wrap">{text}</p>;
