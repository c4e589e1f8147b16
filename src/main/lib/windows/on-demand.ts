/** A service that is loaded when it is first used. Callers get it in the order in which they have asked. */
export interface OnDemand<Service> {
  (): Promise<Service>;
  /** Undefined if it was never needed. */
  ifLoaded(): Promise<Service | undefined>;
}

export function onDemand<Service>(load: () => Promise<Service>): OnDemand<Service> {
  let service: Promise<Service> | undefined;
  return Object.assign(() => (service ??= load()), { ifLoaded: async () => service });
}
