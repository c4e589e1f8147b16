/** Compares versions of skills by their first three numbers. A version that isn't a number is never newer. */
export function isNewerVersion(version: string, than: string): boolean {
  const [numbers, others] = [version, than].map((text) => text.split(".").map(Number)) as [number[], number[]];
  for (let index = 0; index < 3; index++) {
    const difference = (numbers[index] ?? 0) - (others[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}
