// Loaded before the PDF library, which looks for a program that draws pages. Reading texts and pictures needs none, so its
// complaints would only confuse.
console.warn = () => {};

// The library looks at the first and last page by itself. If both are damaged, nobody waits for one of the errors, and the
// other pages can still be read.
process.on("unhandledRejection", () => {});

// For a copy of the skill that runs on Node.js 20.
Promise.withResolvers ??= function withResolvers<Value>(this: PromiseConstructor) {
  let resolve!: (value: Value | PromiseLike<Value>) => void;
  let reject!: (reason?: unknown) => void;
  const promise = new this<Value>((yes, no) => {
    resolve = yes;
    reject = no;
  });
  return { promise, resolve, reject };
};

ArrayBuffer.prototype.transferToFixedLength ??= function transferToFixedLength(this: ArrayBuffer, length?: number) {
  const size = length ?? this.byteLength;
  const copy = new ArrayBuffer(size);
  new Uint8Array(copy).set(new Uint8Array(this, 0, Math.min(size, this.byteLength)));
  return copy;
};
