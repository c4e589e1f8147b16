// What is known about the tools on this computer that agents need.
import { atom } from "jotai";

/** The parts of the runtime status that pages decide by. */
export interface RuntimeStatusView {
  shell?: { gitBash?: { available: boolean }; wsl?: { available: boolean } };
  node?: { available: boolean };
}

export const environmentDialogOpenAtom = atom(false);
export const runtimeStatusAtom = atom<RuntimeStatusView | null>(null);

/** Unknown counts as available: nobody is warned before the check has answered. */
export const shellAvailableAtom = atom((get) => {
  const shell = get(runtimeStatusAtom)?.shell;
  return !shell || shell.gitBash?.available === true || shell.wsl?.available === true;
});
export const nodeAvailableAtom = atom((get) => get(runtimeStatusAtom)?.node?.available ?? true);
