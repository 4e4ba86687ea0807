/** Encodes and decodes messages of the desktop's session bus (D-Bus), as far as notifications need them. */

export const messageTypes = { call: 1, reply: 2, error: 3, signal: 4 } as const;

interface Header {
  type: number;
  serial: number;
  /** Serial number of the call that this message answers. */
  replyTo?: number;
  path?: string;
  interface?: string;
  member?: string;
  destination?: string;
  sender?: string;
  /** Types of the values in the body. */
  signature?: string;
}

/** Code and type of each header field. */
const headerFields = {
  path: [1, "o"],
  interface: [2, "s"],
  member: [3, "s"],
  replyTo: [5, "u"],
  destination: [6, "s"],
  sender: [7, "s"],
  signature: [8, "g"],
} as const;
const fieldNames = new Map<number, string>(Object.entries(headerFields).map(([name, [code]]) => [code, name]));

/** Marks a message as little-endian, the byte order of nearly all computers. */
const littleEndian = "l".charCodeAt(0);
const protocolVersion = 1;
const fixedHeaderLength = 16;
const alignUp = (at: number, size: number) => Math.ceil(at / size) * size;

/** Writes values one after the other, each aligned as its type requires. */
export class BusWriter {
  private readonly _bytes: number[] = [];

  get bytes(): Buffer {
    return Buffer.from(this._bytes);
  }
  align(size: number): this {
    while (this._bytes.length % size !== 0) this._bytes.push(0);
    return this;
  }
  byte(value: number): this {
    this._bytes.push(value);
    return this;
  }
  uint32(value: number): this {
    this.align(4);
    for (const shift of [0, 8, 16, 24]) this._bytes.push((value >>> shift) & 255);
    return this;
  }
  text(value: string): this {
    // A zero byte would end the text for its reader.
    const bytes = Buffer.from(value.replaceAll("\0", ""));
    this.uint32(bytes.length);
    for (const byte of bytes) this._bytes.push(byte);
    return this.byte(0);
  }
  signature(value: string): this {
    this.byte(value.length);
    for (const byte of Buffer.from(value)) this._bytes.push(byte);
    return this.byte(0);
  }
  /** Writes an array whose items are aligned to `size` bytes. */
  array(size: number, write: () => void): this {
    this.uint32(0);
    const lengthAt = this._bytes.length - 4;
    this.align(size);
    const start = this._bytes.length;
    write();
    this._bytes.splice(lengthAt, 4, ...new BusWriter().uint32(this._bytes.length - start)._bytes);
    return this;
  }
}

export class BusReader {
  position: number;
  private readonly _bytes: Buffer;

  constructor(bytes: Buffer, at = 0) {
    this._bytes = bytes;
    this.position = at;
  }
  align(size: number) {
    this.position = alignUp(this.position, size);
  }
  byte(): number {
    return this._bytes.readUInt8(this.position++);
  }
  uint32(): number {
    this.align(4);
    this.position += 4;
    return this._bytes.readUInt32LE(this.position - 4);
  }
  text(length = this.uint32()): string {
    this.position += length + 1;
    return this._bytes.toString("utf8", this.position - length - 1, this.position - 1);
  }
}

export function writeMessage({ type, serial, ...fields }: Header, body: Buffer = Buffer.alloc(0)): Buffer {
  const head = new BusWriter().byte(littleEndian).byte(type).byte(0).byte(protocolVersion);
  head.uint32(body.length).uint32(serial);
  head.array(8, () => {
    for (const [name, value] of Object.entries(fields)) {
      const [code, kind] = headerFields[name as keyof typeof headerFields];
      head.align(8).byte(code).signature(kind);
      if (typeof value === "number") head.uint32(value);
      else if (kind === "g") head.signature(value);
      else head.text(value);
    }
  });
  return Buffer.concat([head.align(8).bytes, body]);
}

export interface ReadMessage extends Header {
  body: BusReader;
}

/** Returns the first message in these bytes and the position after it. Undefined: the message is incomplete. */
export function readMessage(bytes: Buffer): { message: ReadMessage; end: number } | undefined {
  if (bytes.length < fixedHeaderLength) return undefined;
  if (bytes[0] !== littleEndian) throw new Error("The session bus speaks in another byte order");
  const [bodyLength, serial, fieldsLength] = [4, 8, 12].map((at) => bytes.readUInt32LE(at)) as [number, number, number];
  const bodyAt = alignUp(fixedHeaderLength + fieldsLength, 8);
  const end = bodyAt + bodyLength;
  if (bytes.length < end) return undefined;
  const reader = new BusReader(bytes, fixedHeaderLength);
  const fields: Record<string, number | string> = {};
  while (reader.position < fixedHeaderLength + fieldsLength) {
    reader.align(8);
    const name = fieldNames.get(reader.byte());
    const kind = reader.text(reader.byte());
    const value = kind === "u" ? reader.uint32() : kind === "g" ? reader.text(reader.byte()) : reader.text();
    if (name) fields[name] = value;
  }
  const body = new BusReader(bytes.subarray(bodyAt, end));
  return { message: { type: bytes[1]!, serial, ...fields, body }, end };
}
