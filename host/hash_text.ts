import { createHash } from "node:crypto";

/** Returns a hash by which the host recognises a secret text without storing it. */
export const hashText = (text: string): string => createHash("sha256").update(text).digest("base64url");
