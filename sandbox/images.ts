import { crc32, deflateSync } from "node:zlib";
import { getSeededRandomNumber } from "./seeded_random.ts";

/** Returns an SVG image for an item or player: a coloured tile with a letter. */
export function createLetterTileSvg(seed: string, letter: string): string {
  const hue = Math.floor(getSeededRandomNumber("hue", seed) * 360);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="48" height="48" viewBox="0 0 48 48"><rect width="48" height="48" rx="6" fill="hsl(${hue} 40% 32%)"/><text x="24" y="32" font-family="sans-serif" font-size="22" font-weight="700" text-anchor="middle" fill="hsl(${hue} 60% 85%)">${letter}</text></svg>`;
}

function createPngChunk(type: string, data: Buffer): Buffer {
  const typeAndData = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const chunkBytes = Buffer.alloc(typeAndData.length + 8);
  chunkBytes.writeUInt32BE(data.length, 0);
  typeAndData.copy(chunkBytes, 4);
  chunkBytes.writeUInt32BE(crc32(typeAndData), typeAndData.length + 4);
  return chunkBytes;
}

const [paintingWidth, paintingHeight] = [320, 240];
const compressedPixelsByPattern = new Map<number, Buffer>();

/**
 * Returns the compressed pixels of a pattern of soft waves in 256 shades. Cached, because paintings with the same
 * pattern differ only in their colours.
 */
function getCompressedWavePixels(patternIndex: number): Buffer {
  const cachedPixels = compressedPixelsByPattern.get(patternIndex);
  if (cachedPixels) return cachedPixels;
  const [a, b, c, d] = ["a", "b", "c", "d"].map((name) => getSeededRandomNumber(name, patternIndex) * 0.05 + 0.01) as [
    number,
    number,
    number,
    number,
  ];
  const pixelRows = Buffer.alloc((paintingWidth + 1) * paintingHeight);
  for (let y = 0; y < paintingHeight; y++) {
    for (let x = 0; x < paintingWidth; x++) {
      pixelRows[y * (paintingWidth + 1) + x + 1] = 127.5 + 63 * (Math.sin(x * a + y * b) + Math.sin(y * c - x * d));
    }
  }
  const pixels = deflateSync(pixelRows);
  compressedPixelsByPattern.set(patternIndex, pixels);
  return pixels;
}

/**
 * Returns the nth painting as a PNG image: soft waves in two colours. Browsers need as much time to decode it as for a
 * small photograph.
 */
export function createPaintingPng(n: number): Buffer {
  const headerBytes = Buffer.alloc(13);
  headerBytes.writeUInt32BE(paintingWidth, 0);
  headerBytes.writeUInt32BE(paintingHeight, 4);
  headerBytes.set([8, 3, 0, 0, 0], 8);
  const [startColour, endColour] = [0, 1].map((end) =>
    [0, 1, 2].map((part) => getSeededRandomNumber("colour", n, end, part) * 255),
  ) as [number[], number[]];
  const colours = Buffer.from(
    Array.from({ length: 256 }, (_, shade) =>
      startColour.map((start, part) => start + ((endColour[part]! - start) * shade) / 255),
    ).flat(),
  );
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  const chunks = [
    createPngChunk("IHDR", headerBytes),
    createPngChunk("PLTE", colours),
    createPngChunk("IDAT", getCompressedWavePixels(n % 8)),
    createPngChunk("IEND", Buffer.alloc(0)),
  ];
  return Buffer.concat([signature, ...chunks]);
}
