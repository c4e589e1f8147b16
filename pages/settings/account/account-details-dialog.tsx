import { useSetAtom } from "jotai";
import type { ComponentType } from "react";
import { type AccountSection, accountDialogSectionAtom } from "../../state/navigation.ts";
import { classNames } from "../../ui/class-names.ts";
import { Dialog, DialogCloseButton, DialogContent, DialogTitle } from "../../ui/dialog.tsx";
import { StatusLine } from "../../ui/message-lines.tsx";
import { BillsPanel } from "./bills-panel.tsx";
import { GrowthPanel } from "./growth-panel.tsx";
import { IdentityPanel } from "./identity-panel.tsx";
import { RechargePanel } from "./recharge-panel.tsx";
import { type AccountPanelProps, usePersonalAccount } from "./use-personal-account.ts";

const SECTIONS: Record<AccountSection, { title: string; Panel: ComponentType<AccountPanelProps> }> = {
  recharge: { title: "补充工作额度", Panel: RechargePanel },
  bills: { title: "我的用量与账单", Panel: BillsPanel },
  growth: { title: "礼品与好友邀请", Panel: GrowthPanel },
  identity: { title: "我的名片与账号安全", Panel: IdentityPanel },
};

/**
 * Shows credit, bills, gifts and the profile. It is only mounted while it is open, so the account is loaded each time.
 */
export default function AccountDetailsDialog({ section }: { section: AccountSection }) {
  const setSection = useSetAtom(accountDialogSectionAtom);
  const account = usePersonalAccount();
  const { title, Panel } = SECTIONS[section];
  return (
    <Dialog open onOpenChange={() => setSection(null)}>
      <DialogContent
        hideClose
        aria-describedby={undefined}
        className={classNames(
          "flex flex-col overflow-hidden p-0",
          section === "bills" ? "h-[44rem] max-w-3xl" : "max-w-xl",
        )}
      >
        <DialogTitle className="border-line border-b px-6 py-4.5">{title}</DialogTitle>
        <DialogCloseButton label="关闭账户详情" />
        <div key={section} className="gutter-6 min-h-0 flex-1 overflow-y-auto py-5 pl-6">
          <Panel account={account} />
        </div>
        <StatusLine className="border-line border-t px-6 py-3">{account.message}</StatusLine>
      </DialogContent>
    </Dialog>
  );
}
