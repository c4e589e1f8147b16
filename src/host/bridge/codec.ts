// Converts values for messages between pages and core. They are JSON texts, with marks for what JSON doesn't support,
// such as undefined, dates and bytes. Bytes and long texts are added unchanged after the JSON text, in a binary
// message.

export interface Codec {
  encode(value: unknown): Frame;
  /** Returns a text, for values without bytes. */
  encodeText(value: unknown): string;
  decode(frame: Frame): unknown;
}

export type Frame = string | Uint8Array;

/** Pages get the text of this function, so it must not use anything outside itself. */
export function createCodec(): Codec {
  const LONG_TEXT = 65_536;
  const PLAIN = "0";
  const TAGGED = "1";
  const encoder = new TextEncoder();
  const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

  type Tag = "absent" | "number" | "bigint" | "date" | "text" | "bytes" | "object";

  /**
   * Several times as fast as `encode`. It asks for more memory than needed, but memory that is never written costs
   * nothing.
   */
  function encodeLong(text: string): Uint8Array {
    const bytes = new Uint8Array(text.length * 3);
    return bytes.subarray(0, encoder.encodeInto(text, bytes).written);
  }

  /** Returns the value itself if JSON can carry it as it is, or else a changed copy. */
  function createPacker(segments: Uint8Array[] | null) {
    let tagged = false;
    const tag = (kind: Tag, value?: unknown) => {
      tagged = true;
      return { $: kind, value };
    };
    const attach = (kind: Tag, bytes: Uint8Array) => {
      if (!segments) throw new TypeError("Bytes cannot be sent in a blocking call.");
      return tag(kind, segments.push(bytes) - 1);
    };

    function pack(value: unknown): unknown {
      switch (typeof value) {
        case "string":
          // A text with half a character can't be written as UTF-8, so it stays in the JSON text.
          return segments && value.length >= LONG_TEXT && value.isWellFormed()
            ? attach("text", encodeLong(value))
            : value;
        case "number":
          return Number.isFinite(value) && !Object.is(value, -0)
            ? value
            : tag("number", Object.is(value, -0) ? "-0" : String(value));
        case "undefined":
          return tag("absent");
        case "bigint":
          return tag("bigint", String(value));
        case "boolean":
          return value;
        case "object":
          return value === null ? null : packObject(value);
        default:
          throw new TypeError("An object could not be cloned.");
      }
    }

    function packObject(value: object): unknown {
      if (Array.isArray(value)) return packArray(value);
      if (value instanceof Date) return tag("date", value.getTime());
      if (value instanceof ArrayBuffer) return attach("bytes", new Uint8Array(value));
      if (ArrayBuffer.isView(value)) {
        return attach("bytes", new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
      }
      if (value instanceof Map || value instanceof Set || value instanceof Promise) {
        throw new TypeError("An object could not be cloned.");
      }
      if ("toJSON" in value && typeof value.toJSON === "function") return pack(value.toJSON());
      return packRecord(value as Record<string, unknown>);
    }

    function packArray(value: unknown[]): unknown[] {
      let copy: unknown[] | undefined;
      for (let index = 0; index < value.length; index++) {
        const packed = pack(value[index]);
        if (packed === value[index] && index in value) continue;
        copy ??= value.slice();
        copy[index] = packed;
      }
      return copy ?? value;
    }

    function packRecord(value: Record<string, unknown>): unknown {
      let copy: [string, unknown][] | undefined;
      const keys = Object.keys(value);
      for (let index = 0; index < keys.length; index++) {
        const key = keys[index]!;
        const packed = pack(value[key]);
        if (packed !== value[key]) copy ??= keys.slice(0, index).map((earlier) => [earlier, value[earlier]]);
        copy?.push([key, packed]);
      }
      if (Object.hasOwn(value, "$")) return tag("object", copy ?? Object.entries(value));
      // Not by assignment, so that a key named "__proto__" is treated like any other.
      return copy ? Object.fromEntries(copy) : value;
    }

    return { pack, isTagged: () => tagged };
  }

  function unpack(value: unknown, segments: Uint8Array[]): unknown {
    if (value === null || typeof value !== "object") return value;
    if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) value[index] = unpack(value[index], segments);
      return value;
    }
    const record = value as Record<string, unknown>;
    if (Object.hasOwn(record, "$")) return readTag(record.$ as Tag, record.value, segments);
    for (const key of Object.keys(record)) {
      const unpacked = unpack(record[key], segments);
      if (unpacked === record[key]) continue;
      Object.defineProperty(record, key, { value: unpacked, enumerable: true, writable: true, configurable: true });
    }
    return record;
  }

  function readTag(kind: Tag, value: unknown, segments: Uint8Array[]): unknown {
    switch (kind) {
      case "absent":
        return undefined;
      case "number":
        return Number(value);
      case "bigint":
        return BigInt(value as string);
      case "date":
        return new Date((value as number | null) ?? Number.NaN);
      case "text":
        return decoder.decode(segments[value as number]);
      case "bytes":
        // Copied, so that the message's memory can be released.
        return new Uint8Array(segments[value as number]!);
      case "object":
        return Object.fromEntries((value as [string, unknown][]).map(([key, item]) => [key, unpack(item, segments)]));
    }
  }

  function encodeText(value: unknown): string {
    const packer = createPacker(null);
    const json = JSON.stringify(packer.pack(value));
    return (packer.isTagged() ? TAGGED : PLAIN) + json;
  }

  function encode(value: unknown): Frame {
    const segments: Uint8Array[] = [];
    const packer = createPacker(segments);
    const json = JSON.stringify(packer.pack(value));
    if (segments.length === 0) return (packer.isTagged() ? TAGGED : PLAIN) + json;

    // The length of the head, then the head (the lengths of the segments, a line break and the JSON text), then the
    // segments.
    const head = encoder.encode(`${JSON.stringify(segments.map((segment) => segment.length))}\n${json}`);
    const frame = new Uint8Array(segments.reduce((sum, segment) => sum + segment.length, 4 + head.length));
    new DataView(frame.buffer).setUint32(0, head.length);
    frame.set(head, 4);
    let offset = 4 + head.length;
    for (const segment of segments) {
      frame.set(segment, offset);
      offset += segment.length;
    }
    return frame;
  }

  function decode(frame: Frame): unknown {
    if (typeof frame === "string") {
      const value = JSON.parse(frame.slice(1));
      return frame.startsWith(TAGGED) ? unpack(value, []) : value;
    }
    const headLength = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
    const head = decoder.decode(frame.subarray(4, 4 + headLength));
    const lineBreak = head.indexOf("\n");
    let offset = 4 + headLength;
    const segments = (JSON.parse(head.slice(0, lineBreak)) as number[]).map((length) => {
      offset += length;
      return frame.subarray(offset - length, offset);
    });
    return unpack(JSON.parse(head.slice(lineBreak + 1)), segments);
  }

  return { encode, encodeText, decode };
}
