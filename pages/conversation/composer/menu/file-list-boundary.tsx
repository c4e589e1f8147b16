import { Component, type ReactNode } from "react";

/** A list of files that can't be drawn must not take the composer, and what was typed, with it. */
export class FileListBoundary extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    console.error("[FileMentionList] render error:", error);
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return <p className="px-2 py-8 text-center text-ink-soft text-sm">无匹配文件</p>;
  }
}
