// What measurements return, and how several rounds become one figure.

/** It is printed with its goal, and once more in the table at the end. */
export interface Figure {
  value: number;
  unit: "ms" | "times" | "%" | "pixels" | "files";
  /** The highest value that is good. */
  goal: number;
}

/** Each line has a name, and a figure or a text that is printed as it is. */
export type Measurement = () => Promise<Record<string, Figure | string>>;

export function middle(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
