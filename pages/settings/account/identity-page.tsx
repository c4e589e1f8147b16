import { StatusLine } from "../../ui/message-lines.tsx";
import { IdentityPanel } from "./identity-panel.tsx";
import { usePersonalAccount } from "./use-personal-account.ts";

/** What the account's own dialog shows, for those who look for it among the preferences. */
export default function IdentityPage() {
  const account = usePersonalAccount();
  return (
    <>
      <IdentityPanel account={account} />
      <StatusLine>{account.message}</StatusLine>
    </>
  );
}
