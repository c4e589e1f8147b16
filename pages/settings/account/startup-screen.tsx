import { BrandMark } from "../../ui/brand-mark.tsx";
import { Spinner } from "../../ui/spinner.tsx";

/** Stands while the account is read and the workbench loads. */
export function StartupScreen() {
  return (
    <main className="relative grid h-full place-items-center bg-page">
      <div className="drag-region absolute inset-x-0 top-0 h-10" />
      <div className="flex flex-col items-center gap-3 text-center">
        <BrandMark className="mb-3 size-12" />
        <h1 className="font-semibold text-xl">正在打开你的工作台</h1>
        <p role="status" className="flex items-center gap-2 text-ink-soft">
          <Spinner />
          {/* The core writes here which stage of the program's start is running. */}
          <span id="startup-detail">
            {document.documentElement.dataset.startupStage ?? "正在确认账号信息，请稍候…"}
          </span>
        </p>
      </div>
    </main>
  );
}
