/**
 * Returns a 53-bit checksum of a text. Client and host compare checksums to avoid sending a long text that the other one
 * already has. `crypto.subtle` isn't available if the client was loaded over plain HTTP.
 */
export function computeChecksum(text: string): number {
  let [high, low] = [0x41c6ce57, 0xdeadbeef];
  for (let i = 0; i < text.length; i++) {
    const charCode = text.charCodeAt(i);
    high = Math.imul(high ^ charCode, 0x5f356495);
    low = Math.imul(low ^ charCode, 0x9e3779b1);
  }
  // Mixes both halves, as the last characters have changed only some of their bits.
  high = Math.imul(high ^ (high >>> 16), 0x85ebca6b) ^ Math.imul(low ^ (low >>> 13), 0xc2b2ae35);
  low = Math.imul(low ^ (low >>> 16), 0x85ebca6b) ^ Math.imul(high ^ (high >>> 13), 0xc2b2ae35);
  return (high >>> 11) * 2 ** 32 + (low >>> 0);
}
