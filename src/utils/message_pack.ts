/**
 * MessagePack encoding for the messages between client and host: the types of JSON, and also `undefined`, `Date`,
 * `bigint` and bytes. Reads only the encodings that it writes itself. Existing libraries are ten times larger and would
 * delay the start of the client.
 */

const textEncoder = new TextEncoder();
/**
 * Without `ignoreBOM`, decoding would drop a leading U+FEFF, and such a text would come back
 * shorter.
 */
const textDecoder = new TextDecoder("utf-8", { ignoreBOM: true });

/**
 * Up to this length, encoding a string character by character is faster than the browser's `TextEncoder`. MessagePack
 * also stores the length of such strings in a single byte.
 */
const maxShortStringLength = 31;
const initialBufferSize = 64 * 1024;
/** Maximum size of a buffer that is reused. A larger buffer is released after its message. */
const maxKeptBufferSize = 1024 * 1024;

/**
 * All write functions append to this one buffer at `outputPosition`. Buffer and view must be
 * replaced together, or numbers would go into the old memory.
 */
let outputBuffer = new Uint8Array(initialBufferSize);
let outputView = new DataView(outputBuffer.buffer);
let outputPosition = 0;

/** Makes sure that the buffer has room for `count` more bytes. */
function ensureCapacity(count: number) {
  if (outputPosition + count <= outputBuffer.length) return;
  // At least doubles the size, so that many small writes don't copy the content each time: with
  // 60,000 of 65,536 bytes used, 10,000 more lead to 131,072.
  const largerBuffer = new Uint8Array(Math.max(outputPosition + count, outputBuffer.length * 2));
  largerBuffer.set(outputBuffer.subarray(0, outputPosition));
  outputBuffer = largerBuffer;
  outputView = new DataView(outputBuffer.buffer);
}

/** Writes the byte for the type, then a length or number in four bytes. */
function writeTypeAndUint32(type: number, value: number) {
  ensureCapacity(5);
  outputBuffer[outputPosition] = type;
  outputView.setUint32(outputPosition + 1, value);
  outputPosition += 5;
}

/**
 * Writes short ASCII texts with a one-byte header, all others with type 0xdb and a byte count. A
 * short text with another character, such as "ü", starts over in the long form, which overwrites
 * the bytes tried so far.
 */
function writeString(text: string) {
  const { length } = text;
  if (length <= maxShortStringLength) {
    ensureCapacity(length + 1);
    let i = 0;
    for (; i < length; i++) {
      const charCode = text.charCodeAt(i);
      if (charCode > 0x7f) break;
      outputBuffer[outputPosition + 1 + i] = charCode;
    }
    if (i === length) {
      outputBuffer[outputPosition] = 0xa0 | length;
      outputPosition += length + 1;
      return;
    }
  }
  // A UTF-16 unit needs at most three bytes in UTF-8. The room for the header is included, so
  // `writeTypeAndUint32` can't exchange the buffer after the text is in it.
  ensureCapacity(length * 3 + 5);
  // The byte count is known only after encoding, so the text goes behind the five bytes that the
  // header fills next.
  const { written } = textEncoder.encodeInto(text, outputBuffer.subarray(outputPosition + 5));
  writeTypeAndUint32(0xdb, written);
  outputPosition += written;
}

function writeNumber(value: number) {
  if (value >= -32 && value < 128 && Number.isInteger(value)) {
    ensureCapacity(1);
    // The array keeps the lowest eight bits: -1 becomes 0xff and -32 becomes 0xe0, from which the
    // reader subtracts 0x100.
    outputBuffer[outputPosition++] = value;
  } else if (value >>> 0 === value) {
    writeTypeAndUint32(0xce, value);
  } else if ((value | 0) === value) {
    // `setUint32` stores a negative number as its two's complement: -33 becomes 0xffffffdf, which
    // `getInt32` reads as -33 again.
    writeTypeAndUint32(0xd2, value);
  } else {
    ensureCapacity(9);
    outputBuffer[outputPosition] = 0xcb;
    // Takes the rest: fractions, NaN, infinities and integers beyond 32 bits.
    outputView.setFloat64(outputPosition + 1, value);
    outputPosition += 9;
  }
}

function writeBigint(value: bigint) {
  // `asIntN` wraps values outside -(2^63) to 2^63 - 1, so a difference means that the number
  // doesn't fit.
  if (BigInt.asIntN(64, value) !== value) throw new RangeError("Too large a number to be sent");
  ensureCapacity(9);
  outputBuffer[outputPosition] = 0xd3;
  outputView.setBigInt64(outputPosition + 1, value);
  outputPosition += 9;
}

/**
 * Accepts any typed array or `DataView` and copies just the part that it covers. The reader
 * returns a `Uint8Array` in each case.
 */
function writeBytes({ buffer, byteOffset, byteLength }: ArrayBufferView) {
  writeTypeAndUint32(0xc6, byteLength);
  ensureCapacity(byteLength);
  outputBuffer.set(new Uint8Array(buffer, byteOffset, byteLength), outputPosition);
  outputPosition += byteLength;
}

/** Writes a date as 96 bits: nanoseconds and seconds. */
function writeDate(date: Date) {
  const ms = date.getTime();
  // Rounds down, so that the rest is not negative before 1970: -5 ms gives -1 second and 995 ms.
  // An invalid date makes `BigInt` throw.
  const seconds = Math.floor(ms / 1000);
  ensureCapacity(15);
  outputBuffer.set([0xc7, 12, 0xff], outputPosition);
  outputView.setUint32(outputPosition + 3, (ms - seconds * 1000) * 1e6);
  outputView.setBigInt64(outputPosition + 7, BigInt(seconds));
  outputPosition += 15;
}

function writeValue(value: unknown) {
  switch (typeof value) {
    case "string":
      return writeString(value);
    case "number":
      return writeNumber(value);
    case "boolean":
      ensureCapacity(1);
      outputBuffer[outputPosition++] = value ? 0xc3 : 0xc2;
      return;
    case "bigint":
      return writeBigint(value);
    case "object":
      break;
    // Functions and symbols end up here as well as `undefined`, and arrive as `undefined`.
    default:
      ensureCapacity(3);
      outputBuffer.set([0xd4, 0, 0], outputPosition);
      outputPosition += 3;
      return;
  }
  if (value === null) {
    ensureCapacity(1);
    outputBuffer[outputPosition++] = 0xc0;
  } else if (Array.isArray(value)) {
    writeTypeAndUint32(0xdd, value.length);
    // The loop also visits the holes of a sparse array, as `undefined`, so the number of elements
    // matches the length written before.
    for (const one of value) writeValue(one);
  } else if (ArrayBuffer.isView(value)) {
    writeBytes(value);
  } else if (value instanceof Date) {
    writeDate(value);
  } else {
    // Takes every object that the branches above left over, so special types must be tested before
    // it. Just own enumerable members with string keys are sent.
    const memberKeys = Object.keys(value);
    writeTypeAndUint32(0xdf, memberKeys.length);
    for (const key of memberKeys) {
      writeString(key);
      writeValue((value as Record<string, unknown>)[key]);
    }
  }
}

export function packMessage(value: unknown): Uint8Array<ArrayBuffer> {
  // Also discards what a message that failed halfway has left behind.
  outputPosition = 0;
  try {
    writeValue(value);
    // Copies the bytes, because the next message overwrites the buffer.
    return outputBuffer.slice(0, outputPosition);
  } finally {
    if (outputBuffer.length > maxKeptBufferSize) {
      outputBuffer = new Uint8Array(initialBufferSize);
      outputView = new DataView(outputBuffer.buffer);
    }
  }
}

/**
 * Reads values one after another, each method moving `_position` behind what it took. `DataView`
 * throws when reading past the end, but `subarray` and indexing don't, so the caller must check
 * `isAtEnd` after the last value.
 */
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

  readValue(): unknown {
    const type = this._view.getUint8(this._position++);
    // Small numbers and short strings carry their content in the type byte: 0x05 is 5, 0xa5
    // announces a string of 5 bytes, 0xff is -1.
    if (type < 0x80) return type;
    if (type >= 0xa0 && type < 0xc0) return this._readString(type & 0x1f);
    if (type >= 0xe0) return type - 0x100;
    // Cases with a fixed size advance `_position` first and then read from here.
    const startPosition = this._position;
    switch (type) {
      case 0xc0:
        return null;
      case 0xc2:
        return false;
      case 0xc3:
        return true;
      case 0xc6:
        return this._takeBytes(this._readUint32());
      case 0xc7:
        return this._readDate();
      case 0xcb:
        this._position += 8;
        return this._view.getFloat64(startPosition);
      case 0xce:
        return this._readUint32();
      case 0xd2:
        this._position += 4;
        return this._view.getInt32(startPosition);
      case 0xd3:
        this._position += 8;
        return this._view.getBigInt64(startPosition);
      case 0xd4:
        this._position += 2;
        return undefined;
      case 0xdb:
        return this._readString(this._readUint32());
      case 0xdd:
        return this._readArray(this._readUint32());
      case 0xdf:
        return this._readObject(this._readUint32());
    }
    throw new RangeError(`Unknown type ${type}`);
  }

  private _readUint32(): number {
    this._position += 4;
    return this._view.getUint32(this._position - 4);
  }

  private _takeBytes(length: number): Uint8Array {
    const startPosition = this._position;
    this._position += length;
    // Returns a view, not a copy: it shares memory with the message, and changes to one show in
    // the other.
    return this._bytes.subarray(startPosition, this._position);
  }

  private _readString(length: number): string {
    if (length > maxShortStringLength) return textDecoder.decode(this._takeBytes(length));
    const end = this._position + length;
    let text = "";
    for (let i = this._position; i < end; i++) {
      const charCode = this._bytes[i]!;
      // `_position` hasn't moved yet, so this decodes the whole string anew, including the ASCII
      // characters already read.
      if (charCode > 0x7f) return textDecoder.decode(this._takeBytes(length));
      text += String.fromCharCode(charCode);
    }
    this._position = end;
    return text;
  }

  private _readArray(length: number): unknown[] {
    const elements: unknown[] = [];
    // A far too large length reserves nothing in advance; the first missing element throws.
    for (let i = 0; i < length; i++) elements.push(this.readValue());
    return elements;
  }

  private _readObject(size: number): object {
    const members: Record<string, unknown> = {};
    for (let i = 0; i < size; i++) {
      const key = String(this.readValue());
      // Must be read even for a skipped key, or the next key would be taken from the wrong place.
      const value = this.readValue();
      // Skips the key "__proto__", which would replace the object's prototype.
      if (key !== "__proto__") members[key] = value;
    }
    return members;
  }

  /** Reads a date of 96 bits, behind the bytes for its length and type. */
  private _readDate(): Date {
    // Skips the length and type bytes. Nanoseconds fill the next four bytes and seconds the last
    // eight, 14 in all.
    const startPosition = this._position + 2;
    this._position += 14;
    const seconds = Number(this._view.getBigInt64(startPosition + 4));
    return new Date(seconds * 1000 + this._view.getUint32(startPosition) / 1e6);
  }
}

/** Decodes a message. Throws if the bytes aren't exactly one complete message. */
export function unpackMessage(bytes: Uint8Array): unknown {
  const messageReader = new MessageReader(bytes);
  const value = messageReader.readValue();
  // The position lies past the end if a string or bytes were cut short, and before it if bytes are
  // left over.
  if (!messageReader.isAtEnd) throw new RangeError("The message was cut off");
  return value;
}
