import { useAtomValue } from "jotai";
import { type ReactNode, useEffect, useState } from "react";
import { interfaceVariantAtom } from "../../state/theme/theme.ts";

/** The window buttons for Windows, where the window has no frame. */
export function WindowControls() {
  const isClassic = useAtomValue(interfaceVariantAtom) === "classic";
  const [isMaximized, setMaximized] = useState(false);
  useEffect(() => {
    const read = () => void pageBridge.windowIsMaximized().then(setMaximized);
    read();
    return pageBridge.onWindowResize(read);
  }, []);
  const toggleMaximized = async () => {
    await pageBridge.windowMaximize();
    setMaximized(await pageBridge.windowIsMaximized());
  };
  return (
    <div className={`no-drag fixed z-50 flex ${isClassic ? "top-3 right-4" : "top-[5px] right-2"}`}>
      <ControlButton label="最小化" onClick={() => pageBridge.windowMinimize()}>
        <path d="M1 6h10" />
      </ControlButton>
      <ControlButton label={isMaximized ? "还原" : "最大化"} onClick={toggleMaximized}>
        <path d={isMaximized ? "M1.5 3.5h7v7h-7zM3.5 3.5v-2h7v7h-2" : "M1.5 1.5h9v9h-9z"} />
      </ControlButton>
      <ControlButton label="关闭" onClick={() => pageBridge.windowClose()}>
        <path d="M2 2l8 8M10 2l-8 8" />
      </ControlButton>
    </div>
  );
}

function ControlButton({ label, onClick, children }: { label: string; onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      onClick={onClick}
      className="grid h-8 w-9 place-items-center rounded-md text-ink-soft hover:bg-hover hover:text-ink"
    >
      <svg aria-hidden="true" viewBox="0 0 12 12" className="size-3 fill-none stroke-current">
        {children}
      </svg>
    </button>
  );
}
