import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { CircleAlert, RotateCw } from "lucide-react";
import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button } from "./button.tsx";

/** If the code of a page couldn't be loaded, it can't be loaded again before the window is reloaded. */
let isCodeMissing = false;
window.addEventListener("vite:preloadError", () => {
  isCodeMissing = true;
});

interface State {
  /** Null if there is no error. */
  errorMessage: string | null;
}

/** Shows an error instead of a page that fails during rendering. The rest of the window keeps working. */
export class TabErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { errorMessage: null };

  static getDerivedStateFromError(error: unknown): State {
    return { errorMessage: errorMessage(error) };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    console.error("[TabErrorBoundary] 渲染异常:", error, info.componentStack);
  }

  #tryAgain = () => {
    if (isCodeMissing) location.reload();
    else this.setState({ errorMessage: null });
  };

  override render(): ReactNode {
    const { errorMessage } = this.state;
    if (errorMessage === null) return this.props.children;
    return (
      <div role="alert" className="grid h-full place-items-center p-8">
        <div className="flex max-w-md flex-col items-center gap-3 text-center">
          <CircleAlert className="size-8 text-danger" />
          <p className="font-semibold text-base">页面渲染出错</p>
          <p className="max-h-40 select-text overflow-y-auto break-words text-ink-soft">{errorMessage}</p>
          <Button variant="outline" className="mt-2" onClick={this.#tryAgain}>
            <RotateCw />
            重新加载
          </Button>
        </div>
      </div>
    );
  }
}
