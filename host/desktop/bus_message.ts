/** Encodes and decodes messages of the desktop's session bus (D-Bus), as far as notifications need them. */

export const busMessageTypes = { call: 1, reply: 2, error: 3, signal: 4 } as const;

interface BusMessageHeader {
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
const headerFieldCodesAndTypes = {
  path: [1, "o"],
  interface: [2, "s"],
  member: [3, "s"],
  replyTo: [5, "u"],
  destination: [6, "s"],
  sender: [7, "s"],
  signature: [8, "g"],
} as const;
const headerFieldNamesByCode = new Map<number, string>(
  Object.entries(headerFieldCodesAndTypes).map(([name, [code]]) => [code, name]),
);

/** Marks a message as little-endian, the byte order of nearly all computers. */
const littleEndianMark = "l".charCodeAt(0);
const protocolVersion = 1;
const fixedHeaderLength = 16;
const roundUpToMultiple = (at: number, size: number) => Math.ceil(at / size) * size;

/** Writes values one after the other, each aligned as its type requires. */
export class BusWriter {
  private readonly _bytes: number[] = [];

  get bytes(): Buffer {
    return Buffer.from(this._bytes);
  }
  padToMultiple(size: number): this {
    while (this._bytes.length % size !== 0) this._bytes.push(0);
    return this;
  }
  writeByte(value: number): this {
    this._bytes.push(value);
    return this;
  }
  writeUint32(value: number): this {
    this.padToMultiple(4);
    for (const shift of [0, 8, 16, 24]) this._bytes.push((value >>> shift) & 255);
    return this;
  }
  writeText(value: string): this {
    // Removes zero bytes, which would end the text for its reader.
    const bytes = Buffer.from(value.replaceAll("\0", ""));
    this.writeUint32(bytes.length);
    for (const byte of bytes) this._bytes.push(byte);
    return this.writeByte(0);
  }
  writeSignature(value: string): this {
    this.writeByte(value.length);
    for (const byte of Buffer.from(value)) this._bytes.push(byte);
    return this.writeByte(0);
  }
  /** Writes an array. `writeItems` writes its items, which are aligned to `size` bytes. */
  writeArray(size: number, writeItems: () => void): this {
    this.writeUint32(0);
    const lengthPosition = this._bytes.length - 4;
    this.padToMultiple(size);
    const start = this._bytes.length;
    writeItems();
    this._bytes.splice(lengthPosition, 4, ...new BusWriter().writeUint32(this._bytes.length - start)._bytes);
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
  skipToMultiple(size: number) {
    this.position = roundUpToMultiple(this.position, size);
  }
  readByte(): number {
    return this._bytes.readUInt8(this.position++);
  }
  readUint32(): number {
    this.skipToMultiple(4);
    this.position += 4;
    return this._bytes.readUInt32LE(this.position - 4);
  }
  readText(length = this.readUint32()): string {
    this.position += length + 1;
    return this._bytes.toString("utf8", this.position - length - 1, this.position - 1);
  }
}

export function encodeBusMessage(
  { type, serial, ...fields }: BusMessageHeader,
  body: Buffer = Buffer.alloc(0),
): Buffer {
  const writer = new BusWriter().writeByte(littleEndianMark).writeByte(type).writeByte(0).writeByte(protocolVersion);
  writer.writeUint32(body.length).writeUint32(serial);
  writer.writeArray(8, () => {
    for (const [name, value] of Object.entries(fields)) {
      const [code, fieldType] = headerFieldCodesAndTypes[name as keyof typeof headerFieldCodesAndTypes];
      writer.padToMultiple(8).writeByte(code).writeSignature(fieldType);
      if (typeof value === "number") writer.writeUint32(value);
      else if (fieldType === "g") writer.writeSignature(value);
      else writer.writeText(value);
    }
  });
  return Buffer.concat([writer.padToMultiple(8).bytes, body]);
}

export interface ReceivedBusMessage extends BusMessageHeader {
  bodyReader: BusReader;
}

/** Returns the first message in these bytes and the position after it. Undefined: the message is incomplete. */
export function decodeFirstCompleteBusMessage(bytes: Buffer): { message: ReceivedBusMessage; end: number } | undefined {
  if (bytes.length < fixedHeaderLength) return undefined;
  if (bytes[0] !== littleEndianMark) throw new Error("The session bus speaks in another byte order");
  const [bodyLength, serial, fieldsLength] = [4, 8, 12].map((at) => bytes.readUInt32LE(at)) as [number, number, number];
  const bodyStart = roundUpToMultiple(fixedHeaderLength + fieldsLength, 8);
  const end = bodyStart + bodyLength;
  if (bytes.length < end) return undefined;
  const reader = new BusReader(bytes, fixedHeaderLength);
  const fields: Record<string, number | string> = {};
  while (reader.position < fixedHeaderLength + fieldsLength) {
    reader.skipToMultiple(8);
    const name = headerFieldNamesByCode.get(reader.readByte());
    const fieldType = reader.readText(reader.readByte());
    const value =
      fieldType === "u"
        ? reader.readUint32()
        : fieldType === "g"
          ? reader.readText(reader.readByte())
          : reader.readText();
    if (name) fields[name] = value;
  }
  const body = new BusReader(bytes.subarray(bodyStart, end));
  return { message: { type: bytes[1]!, serial, ...fields, bodyReader: body }, end };
}
