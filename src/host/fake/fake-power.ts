// Sleep and idleness of the fake host.
import { Emitter } from "../emitter.ts";
import type { Power } from "../host.ts";

export interface FakePower extends Power {
  /** What `idleSeconds` answers. */
  idle: number;
  /** The sleep blockers that are held. Clearing it plays a system that has dropped them. */
  readonly blockers: Set<symbol>;
  emit(event: "resume" | "unlock"): void;
}

export function createFakePower(): FakePower {
  const events = new Emitter<{ resume: () => void; unlock: () => void }>();
  const power: FakePower = {
    idle: 0,
    blockers: new Set(),
    emit: (event) => events.emit(event),
    on: (event, listener) => events.on(event, listener),
    idleSeconds: () => power.idle,
    keepAwake() {
      const id = Symbol();
      power.blockers.add(id);
      return { isHeld: () => power.blockers.has(id), release: () => void power.blockers.delete(id) };
    },
  };
  return power;
}
