/**
 * Encodes messages between host and page as JSON. Electron clones messages, which preserves dates, bytes and
 * `undefined`. To match that, such values are encoded as an object with the single key "$".
 */
export interface Codec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/** Encodes bytes as Base64. Node.js and browsers have different functions for it. */
export interface Base64 {
  write(bytes: Uint8Array): string;
  read(text: string): Uint8Array;
}

type Tagged = { $: ["undefined"] | ["date" | "bytes" | "number" | "bigint", string] | ["record", object] };

export function createCodec(base64: Base64): Codec {
  /** Returns the value itself if nothing in it needs a tag, which is the usual case. */
  function pack(value: unknown): unknown {
    if (typeof value === "object" && value !== null) {
      if (Array.isArray(value)) return packMembers(value, [...value]);
      if (value instanceof Date) return { $: ["date", value.toJSON() ?? ""] } satisfies Tagged;
      if (ArrayBuffer.isView(value)) return packBytes(value.buffer, value.byteOffset, value.byteLength);
      if (value instanceof ArrayBuffer) return packBytes(value, 0, value.byteLength);
      const packed = packMembers(value, { ...value });
      return "$" in value ? ({ $: ["record", packed] } satisfies Tagged) : packed;
    }
    if (value === undefined) return { $: ["undefined"] } satisfies Tagged;
    if (typeof value === "number" && !Number.isFinite(value)) return { $: ["number", `${value}`] } satisfies Tagged;
    if (typeof value === "bigint") return { $: ["bigint", `${value}`] } satisfies Tagged;
    if (typeof value === "function" || typeof value === "symbol") {
      throw new TypeError(`An object could not be cloned: ${String(value).slice(0, 80)}`);
    }
    return value;
  }

  function packMembers(source: object, copy: object): object {
    let changed = false;
    for (const [key, member] of Object.entries(source)) {
      const packed = pack(member);
      if (packed === member) continue;
      Object.assign(copy, { [key]: packed });
      changed = true;
    }
    return changed ? copy : source;
  }

  const packBytes = (buffer: ArrayBufferLike, offset: number, length: number): Tagged => ({
    $: ["bytes", base64.write(new Uint8Array(buffer, offset, length))],
  });

  function unpack(value: unknown): unknown {
    if (typeof value !== "object" || value === null) return value;
    if (!("$" in value)) return unpackMembers(value);
    const [kind, content] = (value as Tagged).$;
    if (kind === "date") return new Date(content);
    if (kind === "bytes") return base64.read(content);
    if (kind === "number") return Number(content);
    if (kind === "bigint") return BigInt(content);
    return kind === "record" ? unpackMembers(content) : undefined;
  }

  function unpackMembers(value: object): object {
    for (const [key, member] of Object.entries(value)) {
      const unpacked = unpack(member);
      if (unpacked !== member) Object.assign(value, { [key]: unpacked });
    }
    return value;
  }

  return {
    encode: (value) => JSON.stringify(pack(value)),
    decode: (text) => (text.includes('{"$":[') ? unpack(JSON.parse(text)) : JSON.parse(text)),
  };
}
