// What measurements return, and how several rounds become one figure.

/** A result that has a goal. It is also printed in the table at the end. */
export interface Figure {
  value: number;
  unit: "ms" | "times" | "%" | "pixels" | "files";
  /** Values up to this one are good. */
  goal: number;
}

/** Returns the printed lines: each has a name, and a figure or a text. */
export type Measurement = () => Promise<Record<string, Figure | string>>;

export function middle(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
