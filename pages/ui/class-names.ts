import { type ClassValue, clsx } from "clsx";
import { twMerge } from "tailwind-merge";

/** Joins class names. If two of them set the same property, the later one is used. */
export function classNames(...values: ClassValue[]): string {
  return twMerge(clsx(values));
}
