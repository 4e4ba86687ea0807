import { execFile } from "node:child_process";
import { createPrivateKey, createPublicKey, X509Certificate } from "node:crypto";
import { BlockList, isIP } from "node:net";
import { hostname } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { errorText, log } from "../src/utils/log.ts";
import { readFileBytesIfExists, replaceFileOrRetryLater } from "./files/atomic_files.ts";

const dayMs = 86_400_000;
/** A host certificate that expires sooner is renewed. */
const minCertificateValidityDays = 30;
/** An authority that expires sooner is replaced, as it must outlive the certificates that it signs. */
const minAuthorityValidityDays = 400;

/** A certificate and its private key, as PEM texts. */
export interface CertificateAndKey {
  cert: string;
  key: string;
}

export interface CertificateAuthority {
  /** The root certificate that phones install. */
  root: string;
  /** The intermediate certificate, with its key, that signs the host's certificates. */
  signer: CertificateAndKey;
  /** Address ranges and host names that the authority may certify. */
  permitted: string[];
}

/** Input for `certificate_maker.ts`, which creates certificates. */
export interface CertificateRequest {
  computerName: string;
  /** Address ranges and host names that a new authority may certify. */
  newAuthorityPermittedNames: string[];
  /** Host names and IP addresses for the new certificate. */
  hostNamesAndAddresses: string[];
  /** The authority that signs the certificate. Undefined: a new authority is created. */
  authority: CertificateAuthority | undefined;
}
export interface AuthorityAndHostCertificate {
  authority: CertificateAuthority;
  hostCertificate: CertificateAndKey;
}

/** Address ranges of private networks, link-local addresses and this machine, by IP version. */
const privateAddressRanges = {
  4: ["10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "169.254.0.0/16", "127.0.0.0/8"],
  6: ["fc00::/7", "fe80::/10", "::1/128"],
};

function isPrivateAddress(address: string, version: 4 | 6): boolean {
  const privateAddresses = new BlockList();
  for (const range of privateAddressRanges[version]) {
    const [start = "", prefixLength] = range.split("/");
    privateAddresses.addSubnet(start, Number(prefixLength), `ipv${version}`);
  }
  return privateAddresses.check(address, `ipv${version}`);
}

/**
 * Returns "localhost" and this computer's ".local" name. Without ".local", a computer's name could equal a top-level
 * domain such as "dev".
 */
function getLocalHostNames(): string[] {
  const [name = ""] = hostname().toLowerCase().split(".");
  return /^[a-z\d-]+$/.test(name) ? ["localhost", `${name}.local`] : ["localhost"];
}

/** Returns whether the host's authority can certify this host name or address. */
export function isCertifiableNameOrAddress(name: string): boolean {
  const version = isIP(name);
  return version === 4 || version === 6 ? isPrivateAddress(name, version) : getLocalHostNames().includes(name);
}

const hasMatchingKey = ({ cert, key }: CertificateAndKey) =>
  new X509Certificate(cert).publicKey.equals(createPublicKey(createPrivateKey(key)));
const isValidForDays = (certificate: X509Certificate, days: number) =>
  Date.parse(certificate.validTo) > Date.now() + days * dayMs;

/**
 * Runs a check of a stored certificate. Returns the result, or false if the check throws because the certificate is
 * damaged. The error isn't logged, as it could quote a private key.
 */
function returnFalseIfCheckThrows(runCheck: () => boolean): boolean {
  try {
    return runCheck();
  } catch {
    log("A stored certificate is damaged; a new one takes its place", "host");
    return false;
  }
}

const isAuthorityValidForNames = ({ root, signer, permitted }: CertificateAuthority, names: string[]) =>
  returnFalseIfCheckThrows(() => {
    const signerCertificate = new X509Certificate(signer.cert);
    const isSignedByRoot = hasMatchingKey(signer) && signerCertificate.verify(new X509Certificate(root).publicKey);
    return (
      isSignedByRoot &&
      isValidForDays(signerCertificate, minAuthorityValidityDays) &&
      names.every((name) => isIP(name) || permitted.includes(name))
    );
  });

const isCertificateValidForNames = (
  certificateAndKey: CertificateAndKey,
  { signer }: CertificateAuthority,
  names: string[],
) =>
  returnFalseIfCheckThrows(() => {
    const hostCertificate = new X509Certificate(certificateAndKey.cert);
    return (
      names.every((name) => (isIP(name) ? hostCertificate.checkIP(name) : hostCertificate.checkHost(name))) &&
      isValidForDays(hostCertificate, minCertificateValidityDays) &&
      hasMatchingKey(certificateAndKey) &&
      hostCertificate.verify(new X509Certificate(signer.cert).publicKey)
    );
  });

export async function createCertificateAndMissingAuthority(
  request: CertificateRequest,
): Promise<AuthorityAndHostCertificate> {
  const makerProcess = promisify(execFile)(process.execPath, [join(import.meta.dirname, "certificate_maker.ts")]);
  makerProcess.child.stdin?.end(JSON.stringify(request));
  return JSON.parse((await makerProcess).stdout);
}

/**
 * The host's TLS certificates, signed by an authority of its own. Phones install that authority once and then trust
 * every certificate that it signs for new addresses. In Firefox, users usually accept a single certificate instead. So
 * an address keeps its certificate as long as possible, also while the computer has other addresses.
 */
export class HostCertificateProvider {
  private readonly _folder: string;
  private _authority: CertificateAuthority | undefined;
  /** All valid certificates, the oldest first. Undefined: they aren't loaded yet. */
  private _hostCertificates: CertificateAndKey[] | undefined;

  constructor(folder: string) {
    this._folder = join(folder, "host");
  }

  /**
   * Returns the oldest certificate that is valid for these host names and addresses, except for those that the authority
   * can't certify. If there is none, creates one, which is also valid for `otherNames`.
   */
  async getOrCreateCertificate(names: string[], otherNames: string[] = []): Promise<CertificateAndKey> {
    const neededNames = names.filter(isCertifiableNameOrAddress);
    if (!this._hostCertificates) {
      this._authority = await this._readStoredJson("authority");
      this._hostCertificates = [(await this._readStoredJson("certificate")) ?? []].flat();
    }
    const authority =
      this._authority && isAuthorityValidForNames(this._authority, neededNames) ? this._authority : undefined;
    const existingCertificate =
      authority && this._hostCertificates.find((one) => isCertificateValidForNames(one, authority, neededNames));
    if (existingCertificate) return existingCertificate;
    const created = await createCertificateAndMissingAuthority({
      computerName: hostname(),
      newAuthorityPermittedNames: [...privateAddressRanges[4], ...privateAddressRanges[6], ...getLocalHostNames()],
      hostNamesAndAddresses: [...new Set([...neededNames, ...otherNames.filter(isCertifiableNameOrAddress)])],
      authority,
    });
    const stillValidCertificates = this._hostCertificates.filter((one) =>
      isCertificateValidForNames(one, created.authority, []),
    );
    this._authority = created.authority;
    this._hostCertificates = [...stillValidCertificates, created.hostCertificate];
    if (!authority) await this._storeJson("authority", created.authority);
    await this._storeJson("certificate", this._hostCertificates);
    return created.hostCertificate;
  }

  /** The root certificate that phones install. */
  get rootCertificate(): string | undefined {
    return this._authority?.root;
  }

  /** Reads the file "authority" or "certificate". Undefined: it doesn't exist yet. */
  private async _readStoredJson(name: string) {
    try {
      const storedBytes = await readFileBytesIfExists(join(this._folder, `${name}.json`));
      return storedBytes ? JSON.parse(Buffer.from(storedBytes).toString()) : undefined;
    } catch {
      // The file is damaged. An empty object fails the later check, which leads to a new certificate.
      return {};
    }
  }

  /** Stores certificates. If that fails, they are used until the host ends. */
  private _storeJson = (name: string, content: CertificateAuthority | CertificateAndKey[]) =>
    replaceFileOrRetryLater(join(this._folder, `${name}.json`), JSON.stringify(content)).catch((error) =>
      log(`${name}: ${errorText(error)}`, "host"),
    );
}
