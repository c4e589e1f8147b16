import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { BookOpen, Gift, LogOut, type LucideIcon, RefreshCw, SlidersHorizontal } from "lucide-react";
import type { ReactNode } from "react";
import { openManualAtom } from "../../state/manual.ts";
import {
  type AccountSection,
  accountDialogSectionAtom,
  accountPopoverOpenAtom,
  openPreferencesAtom,
} from "../../state/navigation.ts";
import { userProfileAtom, userProfileLoadedAtom } from "../../state/sessions.ts";
import { checkForUpdatesAtom, updateAvailableAtom } from "../../state/updater.ts";
import { Button } from "../../ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/popover.tsx";
import { UserAvatar } from "../../ui/user-avatar.tsx";
import { AppearanceChooser } from "../preferences/appearance-chooser.tsx";
import { PreferenceField, PreferenceToggleField } from "../preferences/preference-fields.tsx";
import { PREFERENCE_TOGGLES } from "../preferences/preference-toggles.ts";
import { formatYuan, sumUpMonth } from "./billing-rules.ts";
import { usePersonalAccount } from "./use-personal-account.ts";

/** The button that opens the account menu. If `expanded`, the person's name is shown next to the picture. */
export function AccountMenuButton({ expanded = false }: { expanded?: boolean }) {
  const [isOpen, setOpen] = useAtom(accountPopoverOpenAtom);
  const { avatar, userName } = useAtomValue(userProfileAtom);
  const isLoaded = useAtomValue(userProfileLoadedAtom);
  const hasUpdate = useAtomValue(updateAvailableAtom);
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          aria-label="账户与设置"
          title="账户与设置"
          className="h-10 justify-start gap-2.5 px-1.5 font-normal text-ink"
        >
          <UserAvatar avatar={isLoaded ? avatar : ""} size={26} />
          {expanded && isLoaded && <span className="truncate">{userName || "个人账户"}</span>}
          {hasUpdate && (
            <span role="img" aria-label="有可用更新" className="size-1.5 shrink-0 rounded-full bg-accent" />
          )}
        </Button>
      </PopoverTrigger>
      <PopoverContent side="right" align="end" sideOffset={12} className="w-80 p-0">
        <AccountMenuPanel onClose={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  );
}

function AccountMenuPanel({ onClose }: { onClose: () => void }) {
  const { snapshot, busy, message, run } = usePersonalAccount();
  const profile = useAtomValue(userProfileAtom);
  const openPreferences = useSetAtom(openPreferencesAtom);
  const hasUpdate = useAtomValue(updateAvailableAtom);
  const openManual = useSetAtom(openManualAtom);
  const checkForUpdates = useSetAtom(checkForUpdatesAtom);
  const setSection = useSetAtom(accountDialogSectionAtom);
  const leaveFor = (open: () => void) => {
    onClose();
    open();
  };
  const openSection = (section: AccountSection) => leaveFor(() => setSection(section));
  const month = sumUpMonth(snapshot?.quota?.requests ?? []);
  return (
    <>
      <button
        type="button"
        className="m-2 flex w-[calc(100%-1rem)] items-center gap-3 rounded-md p-2 text-left transition-colors hover:bg-hover"
        onClick={() => openSection("identity")}
      >
        <UserAvatar avatar={profile.avatar} size={42} />
        <span className="min-w-0">
          <b className="block truncate font-semibold">{snapshot?.user?.username ?? profile.userName}</b>
          <span className="block truncate text-ink-soft text-xs">
            {snapshot?.user?.email ?? (message ? "没能读取账号信息" : "正在读取账号信息…")}
          </span>
        </span>
      </button>
      <div className="mx-4 grid grid-cols-[minmax(0,1fr)_auto] items-center gap-2 rounded-lg bg-side p-3">
        <p>
          <small className="block text-ink-soft text-xs">可用工作额度</small>
          <b className="font-semibold text-xl tabular-nums">{formatYuan(snapshot?.quota?.balance_cny)}</b>
        </p>
        <Button size="sm" onClick={() => openSection("recharge")}>
          补充额度
        </Button>
        <p className="text-ink-soft text-xs">
          本月{month.isWhole ? "" : "至少"}已用 {formatYuan(month.charged)} · {month.sessions} 段对话
        </p>
        <Button variant="link" size="sm" className="h-5" onClick={() => openSection("bills")}>
          查看账单
        </Button>
      </div>
      <div className="flex flex-col border-line border-b px-4 py-2">
        <PreferenceField label="读写底色">
          <AppearanceChooser compact />
        </PreferenceField>
        {PREFERENCE_TOGGLES.slice(0, 2).map((toggle) => (
          <PreferenceToggleField key={toggle.id} toggle={toggle} compact />
        ))}
      </div>
      <div className="flex flex-col p-2">
        <MenuRow Icon={SlidersHorizontal} onClick={() => leaveFor(openPreferences)}>
          更多工作偏好
        </MenuRow>
        <MenuRow
          Icon={RefreshCw}
          onClick={() => {
            leaveFor(() => openPreferences("about"));
            checkForUpdates().catch((error) => console.warn("[更新] 检查失败:", error));
          }}
        >
          看看有没有新版本 {hasUpdate && <em className="ml-auto text-accent text-xs not-italic">有更新可用</em>}
        </MenuRow>
        <MenuRow Icon={BookOpen} onClick={() => leaveFor(openManual)}>
          打开使用手册
        </MenuRow>
        <MenuRow Icon={Gift} onClick={() => openSection("growth")}>
          礼品码与好友邀请
        </MenuRow>
        <MenuRow Icon={LogOut} disabled={busy} onClick={() => run({ action: "logout" })}>
          退出这个账号
        </MenuRow>
      </div>
      {message && (
        <p role="status" className="border-line border-t px-4 py-3 text-ink-soft text-xs">
          {message}
        </p>
      )}
    </>
  );
}

interface MenuRowProps {
  Icon: LucideIcon;
  disabled?: boolean;
  onClick(): void;
  children: ReactNode;
}

function MenuRow({ Icon, children, ...button }: MenuRowProps) {
  return (
    <Button variant="ghost" className="h-8 justify-start px-2 font-normal text-ink" {...button}>
      <Icon className="text-ink-soft" />
      {children}
    </Button>
  );
}
