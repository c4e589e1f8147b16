// Puts the texts of a page together as they stand on the screen: pieces of a line, lines, and blocks apart from each other.

/** Characters that only allow or forbid a new line. */
const UNSEEN = /[\u00ad\u200b\u2060\ufeff]/g;
const SPACES = /[^\S\u3000]+/g;

export class Flow {
  readonly blocks: string[] = [];
  /** What stands in the block so far. None of them is empty. */
  private pieces: string[] = [];
  private link?: { address: string; from: number };

  add(text: string, keepsSpaces = false): void {
    const shown = text.replace(UNSEEN, "");
    const joined = keepsSpaces ? shown.replaceAll("\u00a0", " ") : shown.replace(SPACES, " ");
    const before = this.pieces.at(-1);
    const piece = keepsSpaces || (before && !/\s$/.test(before)) ? joined : joined.replace(/^ /, "");
    if (piece) this.pieces.push(piece);
  }

  /** What comes next doesn't touch what is there. */
  separate(): void {
    this.add(" ");
  }

  breakLine(): void {
    this.pieces.push("\n");
  }

  /** Changes the text that `write` adds, unless it adds blocks. */
  change(write: () => void, change: (text: string) => string): void {
    const [from, count] = [this.pieces.length, this.blocks.length];
    write();
    if (this.blocks.length === count) this.changeFrom(from, change);
  }

  /** If `write` adds several blocks, the first one with text becomes the link. */
  addLink(address: string, write: () => void): void {
    const link = { address, from: this.pieces.length };
    this.link = link;
    write();
    this.endLink();
    this.link = undefined;
  }

  endBlock(): void {
    this.endLink();
    const text = this.pieces
      .join("")
      .replace(/(?<! ) +\n/g, "\n")
      .replace(/\n{3,}/g, "\n\n");
    this.pieces = [];
    if (text.trim()) this.blocks.push(text.trim());
  }

  addBlock(text: string): void {
    this.endBlock();
    if (text) this.blocks.push(text);
  }

  private changeFrom(from: number, change: (text: string) => string): boolean {
    const added = this.pieces.slice(from).join("");
    const text = added.trim();
    if (!text) return false;
    const start = added.length - added.trimStart().length;
    const changed = [added.slice(0, start), change(text), added.slice(start + text.length)];
    this.pieces.splice(from, Number.POSITIVE_INFINITY, ...changed.filter(Boolean));
    return true;
  }

  private endLink(): void {
    const { link } = this;
    if (!link) return;
    const isEnded = this.changeFrom(link.from, (text) => `[${text.replace(/\s*\n\s*/g, " ")}](${link.address})`);
    if (isEnded) this.link = undefined;
    else link.from = 0;
  }
}
