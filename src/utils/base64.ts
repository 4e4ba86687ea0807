const maxChunkLength = 0x8000;

export function toBase64(bytes: Uint8Array): string {
  const textParts: string[] = [];
  for (let at = 0; at < bytes.length; at += maxChunkLength)
    textParts.push(String.fromCharCode(...bytes.subarray(at, at + maxChunkLength)));
  return btoa(textParts.join(""));
}

/** Throws if the text is not base64. */
export function fromBase64(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
}
