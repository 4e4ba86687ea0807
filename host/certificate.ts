import { execFile } from "node:child_process";
import { createPrivateKey, createPublicKey, X509Certificate } from "node:crypto";
import { BlockList, isIP } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { errorText, log } from "../src/utils/log.ts";
import { readIfThere, replaceFile } from "./files/atomic.ts";

const dayMs = 86_400_000;
/** What ends sooner is made anew. */
const pairDays = 30;
/** It has to outlive what it signs. */
const authorityDays = 400;

export interface Pair {
  cert: string;
  key: string;
}

export interface Authority {
  /** The certificate that phones install. */
  root: string;
  /** Signs the host's certificates. */
  signer: Pair;
  /** The address ranges and names that it can vouch for. */
  permitted: string[];
}

/** What the maker is asked for. */
export interface Wanted {
  computer: string;
  permitted: string[];
  names: string[];
  authority: Authority | undefined;
}
export interface Made {
  authority: Authority;
  pair: Pair;
}

/** Private networks, link-local addresses and this machine itself, by version of the protocol. */
const ranges = {
  4: ["10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "169.254.0.0/16", "127.0.0.0/8"],
  6: ["fc00::/7", "fe80::/10", "::1/128"],
};

function isPrivate(address: string, version: 4 | 6): boolean {
  const list = new BlockList();
  for (const range of ranges[version]) {
    const [start = "", bits] = range.split("/");
    list.addSubnet(start, Number(bits), `ipv${version}`);
  }
  return list.check(address, `ipv${version}`);
}

/**
 * The names of this computer that are nobody else's. Without ".local" its name could be a whole top-level domain, such as
 * "dev".
 */
function ownNames(): string[] {
  const [name = ""] = hostname().toLowerCase().split(".");
  return /^[a-z\d-]+$/.test(name) ? ["localhost", `${name}.local`] : ["localhost"];
}

/** Whether phones can be made to trust this host name or address. */
export function canVouchFor(name: string): boolean {
  const version = isIP(name);
  return version === 4 || version === 6 ? isPrivate(name, version) : ownNames().includes(name);
}

const isWhole = ({ cert, key }: Pair) =>
  new X509Certificate(cert).publicKey.equals(createPublicKey(createPrivateKey(key)));
const lasts = (certificate: X509Certificate, days: number) =>
  Date.parse(certificate.validTo) > Date.now() + days * dayMs;

/** What a crash or a hand has damaged is good for nothing. The error could quote a key. */
function holds(isGood: () => boolean): boolean {
  try {
    return isGood();
  } catch {
    log("A stored certificate is damaged; a new one takes its place", "host");
    return false;
  }
}

const isGoodAuthority = ({ root, signer, permitted }: Authority, names: string[]) =>
  holds(() => {
    const known = new X509Certificate(signer.cert);
    const isOurs = isWhole(signer) && known.verify(new X509Certificate(root).publicKey);
    return isOurs && lasts(known, authorityDays) && names.every((name) => isIP(name) || permitted.includes(name));
  });

const isGoodPair = (pair: Pair, { signer }: Authority, names: string[]) =>
  holds(() => {
    const known = new X509Certificate(pair.cert);
    const isOurs = isWhole(pair) && known.verify(new X509Certificate(signer.cert).publicKey);
    const fits = names.every((name) => (isIP(name) ? known.checkIP(name) : known.checkHost(name)));
    return isOurs && lasts(known, pairDays) && fits;
  });

export async function makeCertificates(wanted: Wanted): Promise<Made> {
  const maker = promisify(execFile)(process.execPath, [join(import.meta.dirname, "certificate_maker.ts")]);
  maker.child.stdin?.end(JSON.stringify(wanted));
  return JSON.parse((await maker).stdout);
}

/**
 * The host's own certificate, signed by a small authority of its own. Phones install that authority once, and then trust
 * every certificate that the host's addresses come to need.
 */
export class OwnCertificate {
  private readonly _folder: string;
  private _known: Partial<Made> | undefined;

  constructor(folder: string) {
    this._folder = join(folder, "host");
  }

  /** Proves that this host has those of the names that the authority can vouch for. */
  async pairFor(names: string[]): Promise<Pair> {
    const wanted = [...new Set(names)].filter(canVouchFor);
    this._known ??= { authority: await this._read("authority"), pair: await this._read("certificate") };
    const { authority, pair } = this._known;
    const isKnown = authority !== undefined && isGoodAuthority(authority, wanted);
    if (isKnown && pair && isGoodPair(pair, authority, wanted)) return pair;
    const made = await makeCertificates({
      computer: hostname(),
      permitted: [...ranges[4], ...ranges[6], ...ownNames()],
      names: wanted,
      authority: isKnown ? authority : undefined,
    });
    this._known = made;
    if (!isKnown) await this._store("authority", made.authority);
    await this._store("certificate", made.pair);
    return made.pair;
  }

  /** What phones install. */
  get root(): string | undefined {
    return this._known?.authority?.root;
  }

  private async _read(name: string) {
    try {
      const stored = await readIfThere(join(this._folder, `${name}.json`));
      return stored ? JSON.parse(Buffer.from(stored).toString()) : undefined;
    } catch {
      // Whoever looks at it finds it damaged.
      return {};
    }
  }

  /** What can't be kept serves until the host ends. */
  private _store = (name: string, content: Authority | Pair) =>
    replaceFile(join(this._folder, `${name}.json`), JSON.stringify(content)).catch((error) =>
      log(`${name}: ${errorText(error)}`, "host"),
    );
}
