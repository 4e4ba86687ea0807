import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  randomBytes,
  sign,
  X509Certificate,
} from "node:crypto";
import { isIP } from "node:net";
import { join } from "node:path";
import { errorText, log } from "../src/utils/log.ts";
import { readIfThere, replaceFile } from "./files/atomic.ts";

const days = 365;

// DER, as much of it as one certificate needs.
const der = (tag: number, ...parts: Uint8Array[]): Buffer => {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
};
const sequence = (...parts: Uint8Array[]) => der(0x30, ...parts);
const oid = (...bytes: number[]) => der(0x06, Buffer.from(bytes));
const whole = (bytes: Uint8Array) => der(0x02, bytes);
const text = (value: string) => der(0x0c, Buffer.from(value));
const time = (date: Date) => der(0x17, Buffer.from(`${date.toISOString().replace(/[-:T]/g, "").slice(2, 14)}Z`));
const bits = (bytes: Uint8Array) => der(0x03, Buffer.from([0]), bytes);

const ecdsaSha256 = sequence(oid(0x2a, 0x86, 0x48, 0xce, 0x3d, 0x04, 0x03, 0x02));
const commonName = oid(0x55, 0x04, 0x03);
const subjectAltName = oid(0x55, 0x1d, 0x11);

function sixteenBytes(address: string): Buffer {
  const { hostname } = new URL(`http://[${address.replace(/%.*/, "")}]`);
  const [head = [], tail = []] = hostname
    .slice(1, -1)
    .split("::")
    .map((part) => (part === "" ? [] : part.split(":")));
  const groups = [...head, ...Array(8 - head.length - tail.length).fill("0"), ...tail];
  return Buffer.from(groups.map((group) => group.padStart(4, "0")).join(""), "hex");
}

function nameEntry(name: string): Buffer {
  if (isIP(name) === 4) return der(0x87, Buffer.from(name.split(".").map(Number)));
  if (isIP(name) === 6) return der(0x87, sixteenBytes(name));
  return der(0x82, Buffer.from(name));
}

interface Pair {
  cert: string;
  key: string;
}

function make(names: string[]): Pair {
  const { privateKey, publicKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const serial = randomBytes(12);
  serial[0] = (serial[0]! & 0x7f) | 1;
  const name = sequence(der(0x31, sequence(commonName, text("Zendra Kuvo"))));
  const now = Date.now();
  const content = sequence(
    der(0xa0, whole(Buffer.from([2]))),
    whole(serial),
    ecdsaSha256,
    name,
    sequence(time(new Date(now - 86_400_000)), time(new Date(now + days * 86_400_000))),
    name,
    publicKey.export({ type: "spki", format: "der" }),
    der(0xa3, sequence(sequence(subjectAltName, der(0x04, sequence(...names.map(nameEntry)))))),
  );
  const certificate = sequence(content, ecdsaSha256, bits(sign("sha256", content, privateKey)));
  const lines = certificate.toString("base64").replace(/.{64}/g, "$&\n").trimEnd();
  return {
    cert: `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`,
    key: privateKey.export({ type: "pkcs8", format: "pem" }) as string,
  };
}

/** The stored pair, if it is whole and good for these names for some time yet. */
async function readStored(path: string, names: string[]): Promise<Pair | undefined> {
  try {
    const stored = await readIfThere(path);
    if (!stored) return undefined;
    const pair = JSON.parse(Buffer.from(stored).toString()) as Pair;
    const known = new X509Certificate(pair.cert);
    const fits = names.every((name) => (isIP(name) ? known.checkIP(name) : known.checkHost(name)));
    const lasts = Date.parse(known.validTo) > Date.now() + 30 * 86_400_000;
    const belongs = known.publicKey.equals(createPublicKey(createPrivateKey(pair.key)));
    return fits && lasts && belongs ? pair : undefined;
  } catch {
    // The error could quote the key.
    log("The stored certificate is damaged; a new one takes its place", "host");
    return undefined;
  }
}

/** The host's own certificate, kept so that a phone that accepted it once isn't asked again. */
export async function ownCertificate(folder: string, names: string[]): Promise<Pair> {
  const path = join(folder, "host", "certificate.json");
  const stored = await readStored(path, names);
  if (stored) return stored;
  const fresh = make([...new Set(names)]);
  // One that can't be kept serves until the host ends.
  await replaceFile(path, JSON.stringify(fresh)).catch((error) => log(`certificate: ${errorText(error)}`, "host"));
  return fresh;
}
