/** bcrypt, version "2b". Its cipher begins with the digits of pi, which are reckoned here rather than listed. */

const letters = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
const saltLetters = 22;
const hashBytes = 23;
const mostBytes = 72;
/** Rounds between two pauses: a hash takes a while, and others want to get on. */
const atOnce = 64;

const keyWords = 18;
const boxWords = 4 * 256;

/** The first binary digits of pi behind the point, as 32-bit words. */
function digitsOfPi(count: number): Uint32Array {
  const spare = 64n;
  const one = 1n << (BigInt(32 * count) + spare);
  const arctan = (x: bigint) => {
    let power = one / x;
    let sum = power;
    for (let n = 3n, sign = -1n; power > 0n; n += 2n, sign = -sign) {
      power /= x * x;
      sum += (sign * power) / n;
    }
    return sum;
  };
  const digits = (16n * arctan(5n) - 4n * arctan(239n) - 3n * one) >> spare;
  const text = digits.toString(16).padStart(8 * count, "0");
  return Uint32Array.from({ length: count }, (_, n) => Number.parseInt(text.slice(8 * n, 8 * n + 8), 16));
}

let pi: Uint32Array | undefined;

class Cipher {
  private readonly _key: Uint32Array;
  private readonly _boxes: Uint32Array;

  constructor() {
    pi ??= digitsOfPi(keyWords + boxWords);
    this._key = pi.slice(0, keyWords);
    this._boxes = pi.slice(keyWords);
  }

  /** Two words of the block, in place. */
  encrypt(block: Uint32Array, at: number) {
    const { _key: key, _boxes: boxes } = this;
    let left = block[at]! ^ key[0]!;
    let right = block[at + 1]!;
    for (let round = 1; round < keyWords - 1; round++) {
      const mixed =
        ((boxes[left >>> 24]! + boxes[256 + ((left >>> 16) & 255)]!) ^ boxes[512 + ((left >>> 8) & 255)]!) +
        boxes[768 + (left & 255)]!;
      const next = right ^ mixed ^ key[round]!;
      right = left;
      left = next;
    }
    block[at] = right ^ key[keyWords - 1]!;
    block[at + 1] = left;
  }

  mix(secret: Uint32Array, salt = new Uint32Array(4)) {
    for (let n = 0; n < keyWords; n++) this._key[n]! ^= secret[n]!;
    const block = new Uint32Array(2);
    let used = 0;
    for (const words of [this._key, this._boxes]) {
      for (let at = 0; at < words.length; at += 2) {
        block[0]! ^= salt[used++ % 4]!;
        block[1]! ^= salt[used++ % 4]!;
        this.encrypt(block, 0);
        words.set(block, at);
      }
    }
  }
}

/** So many words, from the bytes over and over. */
const wordsOf = (bytes: Uint8Array, count: number) =>
  Uint32Array.from({ length: count }, (_, n) =>
    [0, 1, 2, 3].reduce((word, place) => (word << 8) | bytes[(4 * n + place) % bytes.length]!, 0),
  );

function written(bytes: Uint8Array): string {
  let text = "";
  for (let at = 0; at < bytes.length; at += 3) {
    const [first = 0, second = 0, third = 0] = bytes.subarray(at, at + 3);
    const group = (first << 16) | (second << 8) | third;
    for (const shift of [18, 12, 6, 0]) text += letters[(group >> shift) & 63];
  }
  return text.slice(0, Math.ceil((bytes.length * 4) / 3));
}

function read(text: string): Uint8Array {
  const bits = Array.from(text, (letter) => letters.indexOf(letter).toString(2).padStart(6, "0")).join("");
  return Uint8Array.from({ length: Math.floor(bits.length / 8) }, (_, n) =>
    Number.parseInt(bits.slice(8 * n, 8 * n + 8), 2),
  );
}

/** The 60 letters that stand for this text, with a salt of 16 random bytes; it takes 2 ** cost rounds. */
export async function bcrypt(text: string, salt: Uint8Array, cost = 10): Promise<string> {
  const bytes = new TextEncoder().encode(`${text}\0`).subarray(0, mostBytes);
  const [secret, salted] = [wordsOf(bytes, keyWords), wordsOf(salt, keyWords)];
  const cipher = new Cipher();
  cipher.mix(secret, salted.subarray(0, 4));
  for (let round = 0; round < 2 ** cost; round++) {
    if (round % atOnce === atOnce - 1) await new Promise((done) => setTimeout(done));
    cipher.mix(secret);
    cipher.mix(salted);
  }
  const block = wordsOf(new TextEncoder().encode("OrpheanBeholderScryDoubt"), 6);
  for (let at = 0; at < 6; at += 2) for (let n = 0; n < 64; n++) cipher.encrypt(block, at);
  const hash = Uint8Array.from({ length: hashBytes }, (_, n) => block[n >> 2]! >>> (24 - 8 * (n & 3)));
  return `$2b$${String(cost).padStart(2, "0")}$${written(salt)}${written(hash)}`;
}

/** Whether this is what `bcrypt` made of the text. */
export async function isBcryptOf(hashed: string, text: string): Promise<boolean> {
  const [, cost, salt] = /^\$2b\$(\d\d)\$([./\w]{22})[./\w]{31}$/.exec(hashed) ?? [];
  if (!cost || !salt || Number(cost) > 12) return false;
  return (await bcrypt(text, read(salt.slice(0, saltLetters)), Number(cost))) === hashed;
}
