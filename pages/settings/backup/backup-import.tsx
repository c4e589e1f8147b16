// Waits for files that are opened with the program. The import dialog itself is only loaded when it is first needed.
import { useAtomValue, useStore } from "jotai";
import { lazy, Suspense, useEffect, useState } from "react";
import { backupImportFileAtom, backupImportOpenAtom } from "./backup-import-state.ts";

const BackupImportDialog = lazy(() => import("./backup-import-dialog.tsx"));

export function BackupImport() {
  const store = useStore();
  const isOpen = useAtomValue(backupImportOpenAtom);
  // The dialog stays mounted after it is closed, so that a file that is still being read is shown when it is opened
  // again.
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen && !wasOpen) setWasOpen(true);

  useEffect(() => {
    // The core returns the path only once, so the response is used even if this effect has already ended.
    const takeFile = async () => {
      const path = await pageBridge.migrationConsumePendingFile().catch(() => null);
      if (!path) return;
      store.set(backupImportFileAtom, path);
      store.set(backupImportOpenAtom, true);
    };
    const stopListening = pageBridge.onMigrationOpenImportFile(takeFile);
    void takeFile();
    return stopListening;
  }, [store]);

  return <Suspense>{wasOpen && <BackupImportDialog />}</Suspense>;
}
