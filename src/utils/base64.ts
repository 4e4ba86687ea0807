const maxChunkLength = 0x8000;
/** A multiple of 4, because 4 characters of base64 encode 3 bytes. */
const decodedChunkLength = 0x10000;

// Both functions prefer the browser's own methods, which are faster. Older browsers and Node.js lack them.

export function toBase64(bytes: Uint8Array): string {
  const encodedText = (bytes as { toBase64?(): string }).toBase64?.();
  if (encodedText !== undefined) return encodedText;
  const textParts: string[] = [];
  for (let at = 0; at < bytes.length; at += maxChunkLength)
    textParts.push(String.fromCharCode(...bytes.subarray(at, at + maxChunkLength)));
  return btoa(textParts.join(""));
}

/** Throws if the text is not base64. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const decodedBytes = (Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> }).fromBase64?.(text);
  if (decodedBytes) return decodedBytes;
  const binaryText = atob(text);
  const bytes = new Uint8Array(binaryText.length);
  // Uses a loop, because `Uint8Array.from` with a function is twenty times slower.
  for (let at = 0; at < bytes.length; at++) bytes[at] = binaryText.charCodeAt(at);
  return bytes;
}

/**
 * Decodes text that was encoded as UTF-8 and then as base64. Throws if either is invalid. `changeBytes` receives the
 * bytes piece by piece, in order, and can change them before they become text.
 */
export function decodeBase64Text(base64: string, changeBytes?: (bytes: Uint8Array) => void): string {
  const decoder = new TextDecoder("utf-8", { fatal: true });
  const base64WithoutSpace = base64.replace(/\s+/g, "");
  let text = "";
  // Decodes in pieces: for a large backup, buffers of its whole size would take longer to allocate than to fill.
  for (let at = 0; at < base64WithoutSpace.length; at += decodedChunkLength) {
    const bytes = fromBase64(base64WithoutSpace.slice(at, at + decodedChunkLength));
    changeBytes?.(bytes);
    text += decoder.decode(bytes, { stream: true });
  }
  return text + decoder.decode();
}
