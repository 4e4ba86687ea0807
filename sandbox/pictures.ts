/*
 * Draws pictures from a seed, so the same seed gives the same image. tile returns an SVG text,
 * while painting computes RGB pixels row by row, compresses them and has chunk frame the parts of
 * a PNG.
 */
import { crc32, deflateSync } from "node:zlib";
import { chance } from "./tables.ts";

/** A coloured tile with a letter, for items and players. */
export function tile(seed: string, letter: string): string {
  // The hue is a whole degree: a chance of 0.5 gives 180.
  const hue = Math.floor(chance("hue", seed) * 360);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><rect width="48" height="48" rx="6" fill="hsl(${hue} 40% 32%)"/><text x="24" y="32" font-family="sans-serif" font-size="22" font-weight="700" text-anchor="middle" fill="hsl(${hue} 60% 85%)">${letter}</text></svg>`;
}

function chunk(type: string, data: Buffer): Buffer {
  // The checksum covers the type and the data but not the length, so these two are joined first.
  // The 8 extra bytes hold the length before them and the checksum after them.
  const named = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const framed = Buffer.alloc(named.length + 8);
  framed.writeUInt32BE(data.length, 0);
  named.copy(framed, 4);
  framed.writeUInt32BE(crc32(named), named.length + 4);
  return framed;
}

/** A painting of soft waves: a real bitmap, as heavy for a browser as a small photograph. */
export function painting(seed: string, width = 320, height = 240): Buffer {
  const [a, b, c, d] = ["a", "b", "c", "d"].map((name) => chance(name, seed) * 0.06 + 0.01) as [
    number,
    number,
    number,
    number,
  ];
  const rows = Buffer.alloc((width * 3 + 1) * height);
  let at = 0;
  for (let y = 0; y < height; y++) {
    rows[at++] = 0;
    for (let x = 0; x < width; x++) {
      const wave = Math.sin(x * a + y * b) + Math.sin(y * c - x * d);
      // wave lies between -2 and 2, so red stays within 10 to 210, green within 40 to 160 and blue
      // within 60 to 200. Larger factors could wrap around in a byte.
      rows[at++] = 110 + wave * 50;
      rows[at++] = 100 + Math.sin(wave * 2 + x * c) * 60;
      rows[at++] = 130 + Math.cos(y * a - wave) * 70;
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2, 0, 0, 0], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([
    signature,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows, { level: 1 })),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}
