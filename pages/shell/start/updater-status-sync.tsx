import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { subscribeUpdaterStatus, updaterStatusAtom } from "../../state/updater.ts";

export function UpdaterStatusSync() {
  const setStatus = useSetAtom(updaterStatusAtom);
  useEffect(() => subscribeUpdaterStatus(setStatus), [setStatus]);
  return null;
}
