import { toBase64 } from "../utils/base64.ts";

const proofAlgorithm = { name: "HMAC", hash: "SHA-256" };

export interface HostChallenge {
  /** Id by which the host finds the token's hash. It reveals neither the token nor the hash. */
  tokenId: string;
  /** A new random value, so that nobody can answer with an earlier proof. */
  nonce: string;
  /** The answer that only a host with the token's hash can give: an HMAC of the nonce. */
  expectedProof: string;
}

/** Makes the challenge that a host must answer before this browser sends it the token. */
export async function makeHostChallenge(token: string): Promise<HostChallenge> {
  const { subtle } = crypto;
  const encoder = new TextEncoder();
  const nonce = crypto.randomUUID();
  const tokenHash = await subtle.digest("SHA-256", encoder.encode(token));
  const key = await subtle.importKey("raw", tokenHash, proofAlgorithm, false, ["sign"]);
  const [tokenId, proof] = await Promise.all([
    subtle.digest("SHA-256", tokenHash),
    subtle.sign("HMAC", key, encoder.encode(nonce)),
  ]);
  return { tokenId: toBase64(new Uint8Array(tokenId)), nonce, expectedProof: toBase64(new Uint8Array(proof)) };
}
