import { useAtomValue } from "jotai";
import { lazy, Suspense } from "react";
import { accountDialogSectionAtom, issueReportRequestAtom } from "../../state/navigation.ts";

const AccountDetailsDialog = lazy(() => import("./account-details-dialog.tsx"));
const IssueReportDialog = lazy(() => import("../../support/issue-report-dialog.tsx"));

/** The dialogs for account details and issue reports. Each is loaded when it is first opened. */
export function AccountDialogs() {
  const section = useAtomValue(accountDialogSectionAtom);
  const context = useAtomValue(issueReportRequestAtom);
  return (
    <>
      <Suspense>{section && <AccountDetailsDialog section={section} />}</Suspense>
      <Suspense>{context && <IssueReportDialog context={context} />}</Suspense>
    </>
  );
}
