// Whether there is a new version of the program, as the core tells it.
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
  // Asked for once, since a program that isn't installed never sends an event.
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
    // If that fails, the next event brings the status.
    () => {},
  );
  return () => {
    isFirstWanted = false;
    unsubscribe();
  };
}
