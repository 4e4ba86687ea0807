/**
 * MessagePack encoding for the messages between client and host: the types of JSON, and also `undefined`, `Date`,
 * `bigint` and bytes. Existing libraries are ten times larger and would delay the start of the client.
 */

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/**
 * Up to this length, encoding a string character by character is faster than the browser's `TextEncoder`. MessagePack
 * also stores the length of such strings in a single byte.
 */
const maxShortLength = 31;
const initialBufferSize = 64 * 1024;
/** A larger buffer is released after its message. */
const maxKeptBufferSize = 1024 * 1024;

let outputBuffer = new Uint8Array(initialBufferSize);
let outputView = new DataView(outputBuffer.buffer);
let position = 0;

/** Makes sure that the buffer has room for `count` more bytes. */
function ensureCapacity(count: number) {
  if (position + count <= outputBuffer.length) return;
  const largerBuffer = new Uint8Array(Math.max(position + count, outputBuffer.length * 2));
  largerBuffer.set(outputBuffer.subarray(0, position));
  outputBuffer = largerBuffer;
  outputView = new DataView(outputBuffer.buffer);
}

/** Writes the byte for the type, then a length or number in four bytes. */
function writeTypeAndValue(type: number, value: number) {
  ensureCapacity(5);
  outputBuffer[position] = type;
  outputView.setUint32(position + 1, value);
  position += 5;
}

function writeString(text: string) {
  const { length } = text;
  if (length <= maxShortLength) {
    ensureCapacity(length + 1);
    let i = 0;
    for (; i < length; i++) {
      const code = text.charCodeAt(i);
      if (code > 0x7f) break;
      outputBuffer[position + 1 + i] = code;
    }
    if (i === length) {
      outputBuffer[position] = 0xa0 | length;
      position += length + 1;
      return;
    }
  }
  ensureCapacity(length * 3 + 5);
  const { written } = encoder.encodeInto(text, outputBuffer.subarray(position + 5));
  writeTypeAndValue(0xdb, written);
  position += written;
}

function writeNumber(value: number) {
  if (value >= -32 && value < 128 && Number.isInteger(value)) {
    ensureCapacity(1);
    outputBuffer[position++] = value;
  } else if (value >>> 0 === value) {
    writeTypeAndValue(0xce, value);
  } else if ((value | 0) === value) {
    writeTypeAndValue(0xd2, value);
  } else {
    ensureCapacity(9);
    outputBuffer[position] = 0xcb;
    outputView.setFloat64(position + 1, value);
    position += 9;
  }
}

function writeBigint(value: bigint) {
  if (BigInt.asIntN(64, value) !== value) throw new RangeError("Too large a number to be sent");
  ensureCapacity(9);
  outputBuffer[position] = 0xd3;
  outputView.setBigInt64(position + 1, value);
  position += 9;
}

function writeBytes({ buffer, byteOffset, byteLength }: ArrayBufferView) {
  writeTypeAndValue(0xc6, byteLength);
  ensureCapacity(byteLength);
  outputBuffer.set(new Uint8Array(buffer, byteOffset, byteLength), position);
  position += byteLength;
}

/** Writes a date as 96 bits: nanoseconds and seconds. */
function writeDate(date: Date) {
  const ms = date.getTime();
  const seconds = Math.floor(ms / 1000);
  ensureCapacity(15);
  outputBuffer.set([0xc7, 12, 0xff], position);
  outputView.setUint32(position + 3, (ms - seconds * 1000) * 1e6);
  outputView.setBigInt64(position + 7, BigInt(seconds));
  position += 15;
}

function writeValue(value: unknown) {
  switch (typeof value) {
    case "string":
      return writeString(value);
    case "number":
      return writeNumber(value);
    case "boolean":
      ensureCapacity(1);
      outputBuffer[position++] = value ? 0xc3 : 0xc2;
      return;
    case "bigint":
      return writeBigint(value);
    case "object":
      break;
    default:
      ensureCapacity(3);
      outputBuffer.set([0xd4, 0, 0], position);
      position += 3;
      return;
  }
  if (value === null) {
    ensureCapacity(1);
    outputBuffer[position++] = 0xc0;
  } else if (Array.isArray(value)) {
    writeTypeAndValue(0xdd, value.length);
    for (const one of value) writeValue(one);
  } else if (ArrayBuffer.isView(value)) {
    writeBytes(value);
  } else if (value instanceof Date) {
    writeDate(value);
  } else {
    const keys = Object.keys(value);
    writeTypeAndValue(0xdf, keys.length);
    for (const key of keys) {
      writeString(key);
      writeValue((value as Record<string, unknown>)[key]);
    }
  }
}

export function packMessage(value: unknown): Uint8Array<ArrayBuffer> {
  position = 0;
  try {
    writeValue(value);
    return outputBuffer.slice(0, position);
  } finally {
    if (outputBuffer.length > maxKeptBufferSize) {
      outputBuffer = new Uint8Array(initialBufferSize);
      outputView = new DataView(outputBuffer.buffer);
    }
  }
}

class MessageReader {
  private readonly _bytes: Uint8Array;
  private readonly _view: DataView;
  private _position = 0;

  constructor(bytes: Uint8Array) {
    this._bytes = bytes;
    this._view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  get isAtEnd() {
    return this._position === this._bytes.length;
  }

  read(): unknown {
    const type = this._view.getUint8(this._position++);
    if (type < 0x80) return type;
    if (type < 0x90) return this._object(type & 0x0f);
    if (type < 0xa0) return this._array(type & 0x0f);
    if (type < 0xc0) return this._string(type & 0x1f);
    if (type >= 0xe0) return type - 0x100;
    const from = this._position;
    switch (type) {
      case 0xc0:
        return null;
      case 0xc2:
        return false;
      case 0xc3:
        return true;
      case 0xc4:
        return this._takeBytes(this._uint(1));
      case 0xc5:
        return this._takeBytes(this._uint(2));
      case 0xc6:
        return this._takeBytes(this._uint(4));
      case 0xc7:
        return this._extension(this._uint(1));
      case 0xca:
        this._position += 4;
        return this._view.getFloat32(from);
      case 0xcb:
        this._position += 8;
        return this._view.getFloat64(from);
      case 0xcc:
        return this._uint(1);
      case 0xcd:
        return this._uint(2);
      case 0xce:
        return this._uint(4);
      case 0xcf:
        this._position += 8;
        return this._view.getBigUint64(from);
      case 0xd0:
        this._position += 1;
        return this._view.getInt8(from);
      case 0xd1:
        this._position += 2;
        return this._view.getInt16(from);
      case 0xd2:
        this._position += 4;
        return this._view.getInt32(from);
      case 0xd3:
        this._position += 8;
        return this._view.getBigInt64(from);
      case 0xd4:
        return this._extension(1);
      case 0xd6:
        return this._extension(4);
      case 0xd7:
        return this._extension(8);
      case 0xd9:
        return this._string(this._uint(1));
      case 0xda:
        return this._string(this._uint(2));
      case 0xdb:
        return this._string(this._uint(4));
      case 0xdc:
        return this._array(this._uint(2));
      case 0xdd:
        return this._array(this._uint(4));
      case 0xde:
        return this._object(this._uint(2));
      case 0xdf:
        return this._object(this._uint(4));
    }
    throw new RangeError(`Unknown type ${type}`);
  }

  private _uint(size: 1 | 2 | 4): number {
    const from = this._position;
    this._position += size;
    if (size === 1) return this._view.getUint8(from);
    return size === 2 ? this._view.getUint16(from) : this._view.getUint32(from);
  }

  private _takeBytes(length: number): Uint8Array {
    const from = this._position;
    this._position += length;
    return this._bytes.subarray(from, this._position);
  }

  private _string(length: number): string {
    if (length > maxShortLength) return decoder.decode(this._takeBytes(length));
    const end = this._position + length;
    let text = "";
    for (let i = this._position; i < end; i++) {
      const code = this._bytes[i]!;
      if (code > 0x7f) return decoder.decode(this._takeBytes(length));
      text += String.fromCharCode(code);
    }
    this._position = end;
    return text;
  }

  private _array(length: number): unknown[] {
    const values: unknown[] = [];
    for (let i = 0; i < length; i++) values.push(this.read());
    return values;
  }

  private _object(size: number): object {
    const values: Record<string, unknown> = {};
    for (let i = 0; i < size; i++) {
      const key = String(this.read());
      const value = this.read();
      // A key "__proto__" would replace the object's prototype.
      if (key !== "__proto__") values[key] = value;
    }
    return values;
  }

  /** Reads `undefined`, or a date in one of its three encodings. */
  private _extension(length: number): unknown {
    const type = this._view.getInt8(this._position);
    const from = this._position + 1;
    this._position = from + length;
    if (type === 0) return undefined;
    if (type !== -1) throw new RangeError(`Unknown extension ${type}`);
    if (length === 4) return new Date(this._view.getUint32(from) * 1000);
    if (length === 12) {
      return new Date(Number(this._view.getBigInt64(from + 4)) * 1000 + this._view.getUint32(from) / 1e6);
    }
    const bits = this._view.getBigUint64(from);
    return new Date(Number(bits & 0x3ffffffffn) * 1000 + Number(bits >> 34n) / 1e6);
  }
}

/** Throws if the bytes aren't exactly one complete message. */
export function unpackMessage(bytes: Uint8Array): unknown {
  const reader = new MessageReader(bytes);
  const value = reader.read();
  if (!reader.isAtEnd) throw new RangeError("The message was cut off");
  return value;
}
