// The status of program updates, as reported by the core.
import type { UpdateStatus } from "@velmora/shared/types/updater.ts";
import { atom } from "jotai";

export const updaterStatusAtom = atom<UpdateStatus>({ status: "idle" });

export const updateAvailableAtom = atom((get) => {
  const update = get(updaterStatusAtom);
  return ["available", "downloading", "downloaded"].includes(update.status) || isUpdateDownloadFailure(update);
});

export function isUpdateDownloadFailure(update: UpdateStatus): boolean {
  return update.status === "error" && Boolean(update.version);
}

export const checkForUpdatesAtom = atom(null, async (_get, set) => {
  await pageBridge.updater.checkForUpdates();
  // Requests the status once, because the core sends no events if the program isn't installed.
  set(updaterStatusAtom, await pageBridge.updater.getStatus());
});

export function subscribeUpdaterStatus(onStatus: (status: UpdateStatus) => void): () => void {
  const { updater } = pageBridge as Partial<typeof pageBridge>;
  if (!updater) return () => {};
  let isFirstWanted = true;
  const unsubscribe = updater.onStatusChanged((status) => {
    isFirstWanted = false;
    onStatus(status);
  });
  updater.getStatus().then(
    (status) => isFirstWanted && onStatus(status),
    // If this fails, the next event contains the status.
    () => {},
  );
  return () => {
    isFirstWanted = false;
    unsubscribe();
  };
}
