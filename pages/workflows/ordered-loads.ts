/** Loads that may overlap, of which an older one never replaces a newer one. */
export function createOrderedLoads<Value>(
  load: () => Promise<Value>,
  onValue: (value: Value) => void,
  onFailure: (error: unknown) => void,
) {
  let started = 0;
  let shown = 0;
  return {
    start(): void {
      const number = ++started;
      const ifNewer =
        <Answer>(show: (answer: Answer) => void) =>
        (answer: Answer) => {
          if (number < shown) return;
          shown = number;
          show(answer);
        };
      load().then(ifNewer(onValue), ifNewer(onFailure));
    },
    /** Drops the answers that are still to come. */
    end(): void {
      shown = Infinity;
    },
  };
}
