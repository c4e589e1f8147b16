const KILOBYTE = 1024;
const MEGABYTE = 1024 * KILOBYTE;
const GIGABYTE = 1024 * MEGABYTE;

/** For example "850 B", "1.5 KB", "20.0 MB" or "1.25 GB". */
export function formatDiskSize(bytes: number): string {
  if (bytes < KILOBYTE) return `${Math.max(0, Math.round(bytes))} B`;
  if (bytes < MEGABYTE) return `${(bytes / KILOBYTE).toFixed(1)} KB`;
  return bytes < GIGABYTE ? `${(bytes / MEGABYTE).toFixed(1)} MB` : `${(bytes / GIGABYTE).toFixed(2)} GB`;
}
