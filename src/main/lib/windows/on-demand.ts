/** A service whose code loads at its first use. Callers go on in the order in which they have asked. */
export interface OnDemand<Service> {
  (): Promise<Service>;
  /** Undefined when nobody has asked for it. */
  ifLoaded(): Promise<Service | undefined>;
}

export function onDemand<Service>(load: () => Promise<Service>): OnDemand<Service> {
  let service: Promise<Service> | undefined;
  return Object.assign(() => (service ??= load()), { ifLoaded: async () => service });
}
