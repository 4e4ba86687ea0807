/**
 * MessagePack for the values that page and host tell each other: what JSON knows, and besides `undefined`, `Date`, `bigint`
 * and bytes. The libraries for it are ten times larger, and the page can't do its first step without.
 */

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** A string that is no longer is packed and unpacked faster without the browser's coder. It is also what one byte tells. */
const mostShort = 31;
const firstBytes = 64 * 1024;
/** What one large message needed isn't kept for the next one. */
const mostKeptBytes = 1024 * 1024;

let room = new Uint8Array(firstBytes);
let view = new DataView(room.buffer);
let at = 0;

/** Makes sure that so many more bytes can be written. */
function need(count: number) {
  if (at + count <= room.length) return;
  const larger = new Uint8Array(Math.max(at + count, room.length * 2));
  larger.set(room.subarray(0, at));
  room = larger;
  view = new DataView(room.buffer);
}

/** A type's first byte, and its length or number in the four after it. */
function writeHead(type: number, value: number) {
  need(5);
  room[at] = type;
  view.setUint32(at + 1, value);
  at += 5;
}

function writeString(text: string) {
  const { length } = text;
  if (length <= mostShort) {
    need(length + 1);
    let i = 0;
    for (; i < length; i++) {
      const code = text.charCodeAt(i);
      if (code > 0x7f) break;
      room[at + 1 + i] = code;
    }
    if (i === length) {
      room[at] = 0xa0 | length;
      at += length + 1;
      return;
    }
  }
  need(length * 3 + 5);
  const { written } = encoder.encodeInto(text, room.subarray(at + 5));
  writeHead(0xdb, written);
  at += written;
}

function writeNumber(value: number) {
  if (value >= -32 && value < 128 && Number.isInteger(value)) {
    need(1);
    room[at++] = value;
  } else if (value >>> 0 === value) {
    writeHead(0xce, value);
  } else if ((value | 0) === value) {
    writeHead(0xd2, value);
  } else {
    need(9);
    room[at] = 0xcb;
    view.setFloat64(at + 1, value);
    at += 9;
  }
}

function writeBigint(value: bigint) {
  if (BigInt.asIntN(64, value) !== value) throw new RangeError("Too large a number to be sent");
  need(9);
  room[at] = 0xd3;
  view.setBigInt64(at + 1, value);
  at += 9;
}

function writeBytes({ buffer, byteOffset, byteLength }: ArrayBufferView) {
  writeHead(0xc6, byteLength);
  need(byteLength);
  room.set(new Uint8Array(buffer, byteOffset, byteLength), at);
  at += byteLength;
}

/** 96 bits: nanoseconds and seconds. */
function writeDate(date: Date) {
  const ms = date.getTime();
  const seconds = Math.floor(ms / 1000);
  need(15);
  room.set([0xc7, 12, 0xff], at);
  view.setUint32(at + 3, (ms - seconds * 1000) * 1e6);
  view.setBigInt64(at + 7, BigInt(seconds));
  at += 15;
}

function write(value: unknown) {
  switch (typeof value) {
    case "string":
      return writeString(value);
    case "number":
      return writeNumber(value);
    case "boolean":
      need(1);
      room[at++] = value ? 0xc3 : 0xc2;
      return;
    case "bigint":
      return writeBigint(value);
    case "object":
      break;
    default:
      need(3);
      room.set([0xd4, 0, 0], at);
      at += 3;
      return;
  }
  if (value === null) {
    need(1);
    room[at++] = 0xc0;
  } else if (Array.isArray(value)) {
    writeHead(0xdd, value.length);
    for (const one of value) write(one);
  } else if (ArrayBuffer.isView(value)) {
    writeBytes(value);
  } else if (value instanceof Date) {
    writeDate(value);
  } else {
    const keys = Object.keys(value);
    writeHead(0xdf, keys.length);
    for (const key of keys) {
      writeString(key);
      write((value as Record<string, unknown>)[key]);
    }
  }
}

export function packMessage(value: unknown): Uint8Array<ArrayBuffer> {
  at = 0;
  try {
    write(value);
    return room.slice(0, at);
  } finally {
    if (room.length > mostKeptBytes) {
      room = new Uint8Array(firstBytes);
      view = new DataView(room.buffer);
    }
  }
}

class Reader {
  private readonly _bytes: Uint8Array;
  private readonly _view: DataView;
  private _at = 0;

  constructor(bytes: Uint8Array) {
    this._bytes = bytes;
    this._view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  get isAtEnd() {
    return this._at === this._bytes.length;
  }

  read(): unknown {
    const type = this._view.getUint8(this._at++);
    if (type < 0x80) return type;
    if (type < 0x90) return this._object(type & 0x0f);
    if (type < 0xa0) return this._array(type & 0x0f);
    if (type < 0xc0) return this._string(type & 0x1f);
    if (type >= 0xe0) return type - 0x100;
    const from = this._at;
    switch (type) {
      case 0xc0:
        return null;
      case 0xc2:
        return false;
      case 0xc3:
        return true;
      case 0xc4:
        return this._part(this._uint(1));
      case 0xc5:
        return this._part(this._uint(2));
      case 0xc6:
        return this._part(this._uint(4));
      case 0xc7:
        return this._extension(this._uint(1));
      case 0xca:
        this._at += 4;
        return this._view.getFloat32(from);
      case 0xcb:
        this._at += 8;
        return this._view.getFloat64(from);
      case 0xcc:
        return this._uint(1);
      case 0xcd:
        return this._uint(2);
      case 0xce:
        return this._uint(4);
      case 0xcf:
        this._at += 8;
        return this._view.getBigUint64(from);
      case 0xd0:
        this._at += 1;
        return this._view.getInt8(from);
      case 0xd1:
        this._at += 2;
        return this._view.getInt16(from);
      case 0xd2:
        this._at += 4;
        return this._view.getInt32(from);
      case 0xd3:
        this._at += 8;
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
    const from = this._at;
    this._at += size;
    if (size === 1) return this._view.getUint8(from);
    return size === 2 ? this._view.getUint16(from) : this._view.getUint32(from);
  }

  private _part(length: number): Uint8Array {
    const from = this._at;
    this._at += length;
    return this._bytes.subarray(from, this._at);
  }

  private _string(length: number): string {
    if (length > mostShort) return decoder.decode(this._part(length));
    const end = this._at + length;
    let text = "";
    for (let i = this._at; i < end; i++) {
      const code = this._bytes[i]!;
      if (code > 0x7f) return decoder.decode(this._part(length));
      text += String.fromCharCode(code);
    }
    this._at = end;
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
      // It would become the object's prototype.
      if (key !== "__proto__") values[key] = value;
    }
    return values;
  }

  /** `undefined`, or a moment in one of its three lengths. */
  private _extension(length: number): unknown {
    const type = this._view.getInt8(this._at);
    const from = this._at + 1;
    this._at = from + length;
    if (type === 0) return undefined;
    if (type !== -1) throw new RangeError(`Unknown extension ${type}`);
    if (length === 4) return new Date(this._view.getUint32(from) * 1000);
    if (length === 12) {
      return new Date(Number(this._view.getBigInt64(from + 4)) * 1000 + this._view.getUint32(from) / 1e6);
    }
    const both = this._view.getBigUint64(from);
    return new Date(Number(both & 0x3ffffffffn) * 1000 + Number(both >> 34n) / 1e6);
  }
}

/** Fails with whatever isn't one whole message. */
export function unpackMessage(bytes: Uint8Array): unknown {
  const reader = new Reader(bytes);
  const value = reader.read();
  if (!reader.isAtEnd) throw new RangeError("The message was cut off");
  return value;
}
