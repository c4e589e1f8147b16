import { describe, expect, it } from "vitest";
import { createCodec } from "./codec.ts";

const codec = createCodec();

describe("values between pages and core", () => {
  it("arrive as they were sent", () => {
    const proto = JSON.parse('{"__proto__": {"sent": "as data"}, "absent": 1}');
    proto.absent = undefined;
    const values = [
      undefined,
      null,
      { absent: undefined, nothing: null, list: [undefined, 1] },
      new Uint8Array([1, 2, 3]),
      new Date(1.7e12),
      [Number.NaN, -0, Number.NEGATIVE_INFINITY, 2 ** 40, 123n],
      { $: "absent", value: undefined },
      proto,
      "half a pair \ud83d",
      "长".repeat(70_000),
      `\ud800${"x".repeat(70_000)}`,
      undefined,
    ];
    expect(codec.decode(codec.encode(values))).toStrictEqual(values);
    const withoutBytes = values.filter((value) => !(value instanceof Uint8Array));
    expect(codec.decode(codec.encodeText(withoutBytes))).toStrictEqual(withoutBytes);
  });

  it("leave the sender's objects alone, and share no memory", () => {
    const sent = { absent: undefined, bytes: Buffer.from("bytes") };
    const received = codec.decode(codec.encode(sent)) as typeof sent;
    received.bytes[0] = 0;
    expect(sent).toStrictEqual({ absent: undefined, bytes: Buffer.from("bytes") });
  });

  it.each([[() => 1], [new Map([[1, 2]])], [Promise.resolve()]])("refuse what is no data: %s", (value) => {
    expect(() => codec.encode({ value })).toThrow("An object could not be cloned.");
  });
});
