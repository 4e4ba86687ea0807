/** Decodes UTF-8 text. Throws if the bytes aren't valid UTF-8. */
export const decodeUtf8OrThrow = (bytes: Uint8Array): string => new TextDecoder("utf-8", { fatal: true }).decode(bytes);
