// The details of a built-in MCP server. For computer use, this includes the permissions of the operating system.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { BuiltinMcpServerView } from "@velmora/shared/types/workspace.ts";
import { Check, CircleAlert, Plug } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "../../ui/button.tsx";
import { Badge, IconTile } from "../../ui/cards.tsx";
import { classNames } from "../../ui/class-names.ts";
import { showFailure } from "../../ui/failures.ts";
import { MessageLine } from "../../ui/message-lines.tsx";
import { SettingsCard, SettingsRow, SettingsSection } from "../../ui/settings-layout.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { useBusy } from "../../ui/use-busy.ts";
import { DetailSheet, SheetBody, SheetHeader } from "../parts/detail-sheet.tsx";

export const COMPUTER_USE_ID = "computer-use";

const BUILTIN_MCP_CATEGORY_LABELS: Partial<Record<string, string>> = {
  system: "系统",
  automation: "自动化",
  collaboration: "协作",
  memory: "记忆",
  media: "媒体",
  browser: "浏览器",
};

const CONFIG_SOURCES: Partial<Record<string, { source: string; howTo: string }>> = {
  [COMPUTER_USE_ID]: {
    source: "Velmora内置 Cua Driver",
    howTo:
      "默认不启用。开启后按用户任务直接操作相关窗口，无需逐应用重复确认；定时任务和协作子 Agent 不获得桌面控制能力。",
  },
  collaboration: {
    source: "当前项目",
    howTo: "协作子 Agent 沿用当前工作的项目和权限，无需填写额外凭据。",
  },
  automation: { source: "Velmora本机定时任务", howTo: "定时任务 MCP 直接使用本机的任务服务，无需填写额外凭据。" },
};

function builtinMcpConfigSource({ id, category, enabled, availabilityReason }: BuiltinMcpServerView) {
  // The personal service doesn't have a provider for this server yet.
  if (category === "media" && enabled && availabilityReason) return { source: "个人服务", howTo: availabilityReason };
  return CONFIG_SOURCES[id] ?? { source: "Velmora运行时", howTo: "这个内置 MCP 由Velmora管理。" };
}

interface BuiltinMcpDetailsSheetProps {
  /** The sheet is open while this is defined. */
  server?: BuiltinMcpServerView;
  onOpenChange: (open: boolean) => void;
}

export function BuiltinMcpDetailsSheet({ server, onOpenChange }: BuiltinMcpDetailsSheetProps) {
  const title = server ? `MCP 详情 · ${server.displayName}` : "MCP 详情";
  return (
    <DetailSheet open={server !== undefined} onOpenChange={onOpenChange} title={title} width="narrow">
      <SheetHeader title="MCP 详情" onBack={() => onOpenChange(false)} />
      {server && <ServerDetails key={server.id} server={server} />}
    </DetailSheet>
  );
}

function ServerDetails({ server }: { server: BuiltinMcpServerView }) {
  const isComputerUse = server.id === COMPUTER_USE_ID;
  const [status, setStatus] = useComputerUseStatus(isComputerUse);
  const { source, howTo } = builtinMcpConfigSource(server);
  const { available, reason } =
    server.enabled && status ? status : { available: server.available, reason: server.availabilityReason };
  return (
    <SheetBody>
      <div className="flex items-center gap-3">
        <IconTile>
          <Plug />
        </IconTile>
        <div className="min-w-0">
          <h4 className="flex items-center gap-1.5 font-semibold text-base">
            {server.displayName}
            <Badge tone="accent">Velmora内置</Badge>
          </h4>
          <div className="font-mono text-[11px] text-ink-soft leading-4">{server.name}</div>
        </div>
      </div>
      <p className="text-ink-soft">{server.description}</p>
      <div className="grid gap-2 sm:grid-cols-2">
        <StatCard label="MCP 名称" value={server.name} />
        <StatCard label="分类" value={BUILTIN_MCP_CATEGORY_LABELS[server.category] ?? server.category} />
        <StatCard label="在工作中使用" value={server.enabled ? "已开启" : "已手动关闭"} tone={toneOf(server.enabled)} />
        <StatCard label="可用状态" value={available ? "当前可用" : reason || "不可用"} tone={toneOf(available)} />
        <StatCard label="配置来源" value={source} />
      </div>
      <SettingsCard>
        <SettingsRow label="如何配置" description={howTo} />
      </SettingsCard>
      {status && <SystemPermissions status={status} onStatus={setStatus} />}
      {isComputerUse && (
        <p className="text-ink-soft text-xs leading-5">
          开启后按你的任务直接执行；浅蓝边缘表示电脑任务进行中，接管键鼠时会显示光标和操作提示。可在对话中停止。
        </p>
      )}
      <SettingsSection title="工具箱">
        <SettingsCard>
          {server.tools.map(({ name, description, readOnly }) => (
            <SettingsRow key={name} label={<span className="font-mono text-xs">{name}</span>} description={description}>
              {readOnly && <Badge>只读</Badge>}
            </SettingsRow>
          ))}
        </SettingsCard>
      </SettingsSection>
    </SheetBody>
  );
}

/** Loads the status again when the window gets the focus, because the person may have changed the system's settings. */
function useComputerUseStatus(isWanted: boolean) {
  const [status, setStatus] = useState<ComputerUseStatus>();
  useEffect(() => {
    if (!isWanted) return;
    const ask = () =>
      pageBridge.getComputerUseStatus().then(setStatus, (error) => console.error("[电脑操作] 读取状态失败:", error));
    void ask();
    window.addEventListener("focus", ask);
    return () => window.removeEventListener("focus", ask);
  }, [isWanted]);
  return [status, setStatus] as const;
}

interface SystemPermissionsProps {
  status: ComputerUseStatus;
  onStatus: (status: ComputerUseStatus) => void;
}

function SystemPermissions({ status, onStatus }: SystemPermissionsProps) {
  const [asking, run] = useBusy();
  const ask = () =>
    pageBridge
      .requestComputerUsePermissions()
      .then(onStatus, (error) => showFailure("[电脑操作] 请求系统权限失败:", error, "系统权限没能检查"));
  const permission = (label: string, granted: boolean | undefined) => (
    <StatCard
      label={label}
      value={granted === undefined ? "未能检测" : granted ? "已授权" : "未授权"}
      tone={toneOf(granted)}
    />
  );
  return (
    <SettingsCard divided={false}>
      <SettingsRow
        label="系统权限"
        description={status.available ? "电脑操作组件与系统权限已就绪。" : status.reason || "电脑操作尚未就绪。"}
      >
        <Button variant="outline" size="sm" disabled={asking || !status.supported} onClick={() => run(ask)}>
          {asking && <Spinner />}
          {status.available ? "再查一次" : "检查并授权"}
        </Button>
      </SettingsRow>
      {status.platform === "macos" && (
        <div className="grid grid-cols-2 gap-2 px-4 pb-3">
          {permission("屏幕录制", status.screenRecording)}
          {permission("辅助功能", status.accessibility)}
        </div>
      )}
      {status.platform === "windows" && (
        <div className="px-4 pb-3">
          <MessageLine tone="warning">
            Windows 前台操作期间，Velmora会移动指针并输入内容；请保持目标应用位于当前活动桌面。
          </MessageLine>
        </div>
      )}
    </SettingsCard>
  );
}

const STAT_TONES = {
  default: { styles: "text-ink", Icon: undefined },
  success: { styles: "text-done", Icon: Check },
  muted: { styles: "text-ink-soft", Icon: CircleAlert },
};

const toneOf = (isGood: boolean | undefined) => (isGood ? "success" : "muted");

function StatCard({
  label,
  value,
  tone = "default",
}: {
  label: string;
  value: string;
  tone?: keyof typeof STAT_TONES;
}) {
  const { styles, Icon } = STAT_TONES[tone];
  return (
    <div className="rounded-md bg-ink/4 px-3 py-2">
      <div className="text-ink-soft text-xs">{label}</div>
      <div className={classNames("wrap-anywhere mt-0.5 flex gap-1", styles)}>
        {Icon && <Icon className="mt-0.75 size-3.5 shrink-0" />}
        {value}
      </div>
    </div>
  );
}
