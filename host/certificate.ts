import { execFile } from "node:child_process";
import { createPrivateKey, createPublicKey, X509Certificate } from "node:crypto";
import { BlockList, isIP } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { errorText, log } from "../src/utils/log.ts";
import { readFileIfExists, replaceFile } from "./files/atomic_files.ts";

const dayMs = 86_400_000;
/** Certificates that expire sooner are renewed. */
const minCertificateDays = 30;
/** An authority that expires sooner is replaced, as it must outlive the certificates that it signs. */
const minAuthorityDays = 400;

export interface CertificateAndKey {
  cert: string;
  key: string;
}

export interface Authority {
  /** The root certificate that phones install. */
  root: string;
  /** The intermediate certificate, with its key, that signs the host's certificates. */
  signer: CertificateAndKey;
  /** Address ranges and host names that the authority may certify. */
  permitted: string[];
}

/** Input of `certificate_maker.ts`. */
export interface CertificateRequest {
  computer: string;
  permitted: string[];
  names: string[];
  authority: Authority | undefined;
}
export interface CreatedCertificates {
  authority: Authority;
  pair: CertificateAndKey;
}

/** Address ranges of private networks, link-local addresses and this machine, by IP version. */
const privateRanges = {
  4: ["10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "169.254.0.0/16", "127.0.0.0/8"],
  6: ["fc00::/7", "fe80::/10", "::1/128"],
};

function isPrivate(address: string, version: 4 | 6): boolean {
  const list = new BlockList();
  for (const range of privateRanges[version]) {
    const [start = "", bits] = range.split("/");
    list.addSubnet(start, Number(bits), `ipv${version}`);
  }
  return list.check(address, `ipv${version}`);
}

/**
 * Returns "localhost" and this computer's ".local" name. Without ".local", a computer's name could equal a top-level
 * domain such as "dev".
 */
function getLocalNames(): string[] {
  const [name = ""] = hostname().toLowerCase().split(".");
  return /^[a-z\d-]+$/.test(name) ? ["localhost", `${name}.local`] : ["localhost"];
}

/** Returns whether the host's authority can certify this host name or address. */
export function canCertify(name: string): boolean {
  const version = isIP(name);
  return version === 4 || version === 6 ? isPrivate(name, version) : getLocalNames().includes(name);
}

const doesKeyMatch = ({ cert, key }: CertificateAndKey) =>
  new X509Certificate(cert).publicKey.equals(createPublicKey(createPrivateKey(key)));
const isValidForDays = (certificate: X509Certificate, days: number) =>
  Date.parse(certificate.validTo) > Date.now() + days * dayMs;

/**
 * Returns false if a stored certificate is invalid or damaged. The error isn't logged, as it could quote a private key.
 */
function checkStoredData(isGood: () => boolean): boolean {
  try {
    return isGood();
  } catch {
    log("A stored certificate is damaged; a new one takes its place", "host");
    return false;
  }
}

const isValidAuthority = ({ root, signer, permitted }: Authority, names: string[]) =>
  checkStoredData(() => {
    const installed = new X509Certificate(signer.cert);
    const isOurs = doesKeyMatch(signer) && installed.verify(new X509Certificate(root).publicKey);
    return (
      isOurs &&
      isValidForDays(installed, minAuthorityDays) &&
      names.every((name) => isIP(name) || permitted.includes(name))
    );
  });

const isValidCertificate = (pair: CertificateAndKey, { signer }: Authority, names: string[]) =>
  checkStoredData(() => {
    const installed = new X509Certificate(pair.cert);
    const isOurs = doesKeyMatch(pair) && installed.verify(new X509Certificate(signer.cert).publicKey);
    const fits = names.every((name) => (isIP(name) ? installed.checkIP(name) : installed.checkHost(name)));
    return isOurs && isValidForDays(installed, minCertificateDays) && fits;
  });

export async function createCertificates(wanted: CertificateRequest): Promise<CreatedCertificates> {
  const maker = promisify(execFile)(process.execPath, [join(import.meta.dirname, "certificate_maker.ts")]);
  maker.child.stdin?.end(JSON.stringify(wanted));
  return JSON.parse((await maker).stdout);
}

/**
 * The host's TLS certificate, signed by an authority of its own. Phones install that authority once and then trust
 * every certificate that it signs for new addresses.
 */
export class HostCertificate {
  private readonly _folder: string;
  private _current: Partial<CreatedCertificates> | undefined;

  constructor(folder: string) {
    this._folder = join(folder, "host");
  }

  /** Returns a certificate for those host names that the authority can certify, and creates a new one if needed. */
  async getCertificate(names: string[]): Promise<CertificateAndKey> {
    const certifiedNames = [...new Set(names)].filter(canCertify);
    this._current ??= { authority: await this._read("authority"), pair: await this._read("certificate") };
    const { authority, pair } = this._current;
    const isKnown = authority !== undefined && isValidAuthority(authority, certifiedNames);
    if (isKnown && pair && isValidCertificate(pair, authority, certifiedNames)) return pair;
    const created = await createCertificates({
      computer: hostname(),
      permitted: [...privateRanges[4], ...privateRanges[6], ...getLocalNames()],
      names: certifiedNames,
      authority: isKnown ? authority : undefined,
    });
    this._current = created;
    if (!isKnown) await this._store("authority", created.authority);
    await this._store("certificate", created.pair);
    return created.pair;
  }

  /** The root certificate that phones install. */
  get rootCertificate(): string | undefined {
    return this._current?.authority?.root;
  }

  private async _read(name: string) {
    try {
      const stored = await readFileIfExists(join(this._folder, `${name}.json`));
      return stored ? JSON.parse(Buffer.from(stored).toString()) : undefined;
    } catch {
      // An empty object counts as a damaged certificate, which gets replaced.
      return {};
    }
  }

  /** Stores a certificate. If that fails, the certificate is used until the host ends. */
  private _store = (name: string, content: Authority | CertificateAndKey) =>
    replaceFile(join(this._folder, `${name}.json`), JSON.stringify(content)).catch((error) =>
      log(`${name}: ${errorText(error)}`, "host"),
    );
}
