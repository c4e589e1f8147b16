/** Below 0 when the first version is older. Each part counts by the number it begins with; a missing one is 0. */
export function compareVersions(one: string, other: string): number {
  const [numbers, others] = [one, other].map((text) => text.split(".").map((part) => Number.parseInt(part, 10) || 0));
  const length = Math.max(numbers!.length, others!.length);
  for (let index = 0; index < length; index++) {
    const difference = (numbers![index] ?? 0) - (others![index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
