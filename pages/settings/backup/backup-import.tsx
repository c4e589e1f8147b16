// The little of the import that is always there: it listens for files that are opened with the program, and brings the
// dialog when that is first needed.
import { useAtomValue, useStore } from "jotai";
import { lazy, Suspense, useEffect, useState } from "react";
import { backupImportFileAtom, backupImportOpenAtom } from "./backup-import-state.ts";

const BackupImportDialog = lazy(() => import("./backup-import-dialog.tsx"));

export function BackupImport() {
  const store = useStore();
  const isOpen = useAtomValue(backupImportOpenAtom);
  // It stays when it is closed: a file that is still being read is shown at the next opening.
  const [wasOpen, setWasOpen] = useState(false);
  if (isOpen && !wasOpen) setWasOpen(true);

  useEffect(() => {
    // The core hands the path out once, so a reply counts also when this effect is over.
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
