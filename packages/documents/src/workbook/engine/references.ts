// The ranges of cells that formulas name.
import type { Area } from "../addresses.ts";

export class Reference implements Area {
  readonly sheet: number;
  readonly top: number;
  readonly left: number;
  readonly bottom: number;
  readonly right: number;

  /** The corners may come in any order. */
  constructor(sheet: number, { top, left, bottom, right }: Area) {
    this.sheet = sheet;
    this.top = Math.min(top, bottom);
    this.left = Math.min(left, right);
    this.bottom = Math.max(top, bottom);
    this.right = Math.max(left, right);
  }

  get isCell(): boolean {
    return this.top === this.bottom && this.left === this.right;
  }

  get rows(): number {
    return this.bottom - this.top + 1;
  }

  get columns(): number {
    return this.right - this.left + 1;
  }

  /** The smallest range around both. */
  join(other: Reference): Reference {
    return new Reference(this.sheet, {
      top: Math.min(this.top, other.top),
      left: Math.min(this.left, other.left),
      bottom: Math.max(this.bottom, other.bottom),
      right: Math.max(this.right, other.right),
    });
  }

  /** What both have, if anything. */
  meet(other: Reference): Reference | undefined {
    const [top, left] = [Math.max(this.top, other.top), Math.max(this.left, other.left)];
    const [bottom, right] = [Math.min(this.bottom, other.bottom), Math.min(this.right, other.right)];
    const isApart = this.sheet !== other.sheet || top > bottom || left > right;
    return isApart ? undefined : new Reference(this.sheet, { top, left, bottom, right });
  }
}

/** Several ranges as one argument: "(A1:A3,C1:C3)", or the same range of several sheets. */
export class Union {
  readonly references: readonly Reference[];

  constructor(references: readonly Reference[]) {
    this.references = references;
  }
}
