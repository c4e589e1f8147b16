/** Runs loads that may overlap, and makes sure that an older result never replaces a newer one. */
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
    /** Ignores all responses that haven't arrived yet. */
    end(): void {
      shown = Infinity;
    },
  };
}
