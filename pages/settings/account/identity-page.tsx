import { StatusLine } from "../../ui/message-lines.tsx";
import { IdentityPanel } from "./identity-panel.tsx";
import { usePersonalAccount } from "./use-personal-account.ts";

/** Shows the profile from the account dialog in the preferences, because some people search for it there. */
export default function IdentityPage() {
  const account = usePersonalAccount();
  return (
    <>
      <IdentityPanel account={account} />
      <StatusLine>{account.message}</StatusLine>
    </>
  );
}
