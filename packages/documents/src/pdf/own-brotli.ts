// Lets the PDF library unpack Brotli by itself, which is slower, where Node's decoder is unsafe.
import { hasUnsafeBrotli } from "@velmora/shared/utils/unsafe-brotli.ts";

const Unpacking = globalThis.DecompressionStream;

if (hasUnsafeBrotli(process.versions.brotli)) {
  globalThis.DecompressionStream = class extends Unpacking {
    constructor(format: ConstructorParameters<typeof Unpacking>[0]) {
      // The library only has to notice it.
      if (String(format) === "brotli") throw new TypeError("Brotli is unsafe here");
      super(format);
    }
  };
}
