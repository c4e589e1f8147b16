// The default application for a file, and the button that opens the file with it.
import type { DefaultAppInfo, FileAccess } from "@velmora/shared/types/files.ts";
import { getFileExtension } from "@velmora/shared/utils/file-extension.ts";
import { ExternalLink } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { openWithDefaultApp } from "../state/open-file.ts";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { Tooltip } from "../ui/tooltip.tsx";

/** By file extension. If there is no application for a type, that isn't cached, because the person may install one. */
const knownApps = new Map<string, DefaultAppInfo>();

export function useDefaultAppForFile(filePath?: string, access?: FileAccess): DefaultAppInfo | null {
  const [, setLatest] = useState<DefaultAppInfo | null>(null);
  const ask = useEffectEvent((path: string) => pageBridge.getDefaultAppForFile(path, access));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a refused request may succeed with other access
  useEffect(() => {
    if (!filePath || knownApps.has(getFileExtension(filePath))) return;
    let isWanted = true;
    ask(filePath).then(
      (app) => {
        if (!isWanted) return;
        console.log("[useDefaultAppForFile] IPC 返回:", filePath, app ? `name=${app.name}` : "null");
        if (app) knownApps.set(getFileExtension(filePath), app);
        setLatest(app);
      },
      (error) => isWanted && console.warn("[useDefaultAppForFile] IPC 报错:", filePath, error),
    );
    return () => {
      isWanted = false;
    };
  }, [filePath, JSON.stringify(access)]);
  return (filePath && knownApps.get(getFileExtension(filePath))) || null;
}

export function getOpenWithLabel(app?: DefaultAppInfo | null): string {
  return app ? `用 ${app.name} 打开` : "用系统默认应用打开";
}

interface DefaultAppOpenButtonProps {
  filePath: string;
  access?: FileAccess;
  variant?: "labeled" | "icon";
  className?: string;
}

export function DefaultAppOpenButton({ filePath, access, variant = "labeled", className }: DefaultAppOpenButtonProps) {
  const app = useDefaultAppForFile(filePath, access);
  const label = getOpenWithLabel(app);
  const isLabeled = variant === "labeled";
  return (
    <Tooltip side="bottom" content={app ? `${label}编辑` : label}>
      <Button
        variant="ghost"
        size={isLabeled ? "sm" : "icon-sm"}
        aria-label={label}
        className={classNames(isLabeled && "h-7 gap-1.5 px-2", className)}
        onClick={() => openWithDefaultApp(filePath, access)}
      >
        {app ? <img src={app.iconDataUrl} alt="" draggable={false} className="size-4" /> : <ExternalLink aria-hidden />}
        {isLabeled && <span className="max-w-32 truncate">{app?.name ?? "系统默认应用"}</span>}
      </Button>
    </Tooltip>
  );
}
