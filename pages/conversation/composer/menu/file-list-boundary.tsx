import { Component, type ReactNode } from "react";

/** If the list of files can't be rendered, the composer and its text must not be lost. */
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
