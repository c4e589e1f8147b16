// Types for a library that comes without any.
declare module "word-extractor" {
  interface Wish {
    filterUnicode?: boolean;
    includeFooters?: boolean;
  }
  type Part = "Body" | "Headers" | "Footers" | "Footnotes" | "Endnotes" | "Annotations" | "Textboxes";
  export default class WordExtractor {
    extract(file: Buffer): Promise<Record<`get${Part}`, (wish: Wish) => string>>;
  }
}
