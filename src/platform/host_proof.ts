import { toBase64 } from "../utils/base64.ts";

const proofAlgorithm = { name: "HMAC", hash: "SHA-256" };

export interface HostChallenge {
  /**
   * The request to the host: a new random value, so that nobody can answer with an earlier proof, and an id for each
   * secret. The ids reveal neither the secrets nor their hashes.
   */
  requestText: string;
  /** The secrets by the answer that only a host with the hash of that secret can give. */
  secretsByExpectedProof: Map<string, string>;
}

/**
 * Returns the text that the host signs with the hash of a secret. It contains the origin at which the host was asked.
 * Otherwise a program on the host's former port could pass a page's challenge on to the host at its new port.
 */
export const createProofText = (nonce: string, origin: string) => `${nonce}\n${origin}`;

/**
 * Makes the challenge that the host at this origin must answer before this browser sends it one of the secrets: the
 * browser's token or a one-time code.
 */
export async function makeHostChallenge(secrets: string[], origin: string): Promise<HostChallenge> {
  const { subtle } = crypto;
  const encoder = new TextEncoder();
  const nonce = crypto.randomUUID();
  const secretsByExpectedProof = new Map<string, string>();
  const secretIds: string[] = [];
  for (const secret of secrets) {
    const secretHash = await subtle.digest("SHA-256", encoder.encode(secret));
    const key = await subtle.importKey("raw", secretHash, proofAlgorithm, false, ["sign"]);
    const proof = await subtle.sign("HMAC", key, encoder.encode(createProofText(nonce, origin)));
    secretsByExpectedProof.set(toBase64(new Uint8Array(proof)), secret);
    secretIds.push(toBase64(new Uint8Array(await subtle.digest("SHA-256", secretHash))));
  }
  return { requestText: [nonce, ...secretIds].join(" "), secretsByExpectedProof };
}
