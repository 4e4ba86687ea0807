import { X509Certificate } from "node:crypto";
import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { createSecureContext } from "node:tls";
import { errorText } from "../src/utils/log.ts";
import { type CertificateAndKey, HostCertificateProvider, isCertifiableNameOrAddress } from "./certificate.ts";
import { StartError } from "./configuration.ts";
import { completeListenOptions, type ListenOptions } from "./listen_options.ts";
import { findIpv4AddressInSameNetwork, getNetworkIpv4Addresses, hasAddress } from "./network_addresses.ts";

/** Host names under which browsers on this computer open the app over plain http. */
export const localHostNames = ["localhost", "127.0.0.1"];

function readUserCertificateAndKey(certificatePath: string, keyPath: string): CertificateAndKey {
  try {
    const certificate = { cert: readFileSync(certificatePath, "utf8"), key: readFileSync(keyPath, "utf8") };
    createSecureContext(certificate);
    return certificate;
  } catch (error) {
    throw new StartError(`The certificate can't be used: ${errorText(error)}`);
  }
}

/** Returns the host names in a certificate, without wildcard names. */
const getNonWildcardCertificateNames = ({ subjectAltName = "" }: X509Certificate) =>
  Array.from(subjectAltName.matchAll(/\bDNS:([^\s,*]+)/g), ([, name = ""]) => name.toLowerCase());

/** Returns the app's URL for browsers on this computer. */
export const getLocalBaseUrl = (port: number) => `http://localhost:${port}`;

/** Returns the origin of a server under a host name or address. Like browsers, `URL` omits a default port. */
export const createOrigin = (scheme: "http" | "https", name: string, port: number) =>
  new URL(`${scheme}://${name.includes(":") ? `[${name}]` : name}:${port}`).origin;

/** Whether the address stands for all addresses of this computer. */
const isAnyAddress = (address: string) => address === "0.0.0.0" || address === "::";

/** Instructions for opening the app on a phone. */
export interface PhoneInstructionsAndFingerprint {
  text: string;
  /** Fingerprint of the certificate that the phone installs, for comparison on the phone. */
  fingerprint?: string;
}

/**
 * The host's addresses, host names and TLS certificate. On this computer, the app is always available over plain http.
 * Other devices need --listen and use https.
 */
export class ServerAddressAndCertificate {
  /** Options of this start, or of an earlier one that had them. */
  readonly listenOptions: ListenOptions;
  /** IP address that the server listens on. */
  listenAddress = "127.0.0.1";
  /** Host names and IP addresses under which browsers may open the app. */
  hostNames = localHostNames;
  /** Host name or IP address in links for other devices. */
  linkHostName = "localhost";
  /** The host's own certificates by host name or address, also by former ones. */
  private readonly _certificatesByHostName = new Map<string, CertificateAndKey>();
  private _userCertificateAndKey: CertificateAndKey | undefined;
  private _userCertificateError: string | undefined;
  private readonly _userCertificateFiles: { cert: string; key: string } | undefined;
  private readonly _hostCertificateProvider: HostCertificateProvider | undefined;

  constructor(options: ListenOptions, folder: string) {
    this.listenOptions = completeListenOptions(options, folder);
    const { listen, cert, key } = this.listenOptions;
    if (listen === undefined) return;
    if (cert && key) {
      this._userCertificateFiles = { cert, key };
      // Fails only if the user has just named the files. Later starts must work on this computer without them, too.
      if (options.cert) this._userCertificateAndKey = readUserCertificateAndKey(cert, key);
    } else this._hostCertificateProvider = new HostCertificateProvider(folder);
  }

  /** Updates the addresses, the host names and the certificate, as a laptop may have moved to another network. */
  async updateHostNamesAndCertificate() {
    const { listen } = this.listenOptions;
    if (listen === undefined) return;
    this._reloadUserCertificate();
    const isAvailable = isAnyAddress(listen) || (await hasAddress(listen));
    const listenAddress = isAvailable ? listen : findIpv4AddressInSameNetwork(networkInterfaces(), listen);
    this.listenAddress = listenAddress ?? "127.0.0.1";
    const ownAddresses = isAnyAddress(listen) ? await getNetworkIpv4Addresses() : listenAddress ? [listenAddress] : [];
    const userCertificate = this._userCertificateAndKey && new X509Certificate(this._userCertificateAndKey.cert);
    const certificateNames = userCertificate ? getNonWildcardCertificateNames(userCertificate) : [];
    this.hostNames = [...new Set([...ownAddresses, ...certificateNames, ...localHostNames])];
    this.linkHostName = ownAddresses[0] ?? "localhost";
    // Browsers reject a certificate that doesn't name the address, so links use a name from the certificate.
    if (
      userCertificate &&
      !(isIP(this.linkHostName)
        ? userCertificate.checkIP(this.linkHostName)
        : userCertificate.checkHost(this.linkHostName))
    )
      this.linkHostName = certificateNames.find((name) => !localHostNames.includes(name)) ?? this.linkHostName;
    const provider = this._hostCertificateProvider;
    if (!provider) return;
    for (const name of this.hostNames)
      this._certificatesByHostName.set(name, await provider.getOrCreateCertificate([name], this.hostNames));
  }

  /** Returns the certificate for connections to this address of the computer. Undefined: https isn't available. */
  getCertificate(localAddress: string): CertificateAndKey | undefined {
    const certificates = this._certificatesByHostName;
    return this._userCertificateAndKey ?? certificates.get(localAddress) ?? certificates.get(this.hostNames[0] ?? "");
  }

  /**
   * Reloads the user's certificate files. Such certificates are renewed every few weeks, while the host keeps running.
   */
  private _reloadUserCertificate() {
    if (!this._userCertificateFiles) return;
    try {
      const { cert, key } = readUserCertificateAndKey(this._userCertificateFiles.cert, this._userCertificateFiles.key);
      if (cert !== this._userCertificateAndKey?.cert || key !== this._userCertificateAndKey.key)
        this._userCertificateAndKey = { cert, key };
      this._userCertificateError = undefined;
    } catch (error) {
      // Keeps the former certificate, as one of the two files may still be being written.
      this._userCertificateError = errorText(error);
    }
  }

  /** Whether other devices may use the app. */
  get acceptsOtherDevices() {
    return this.listenOptions.listen !== undefined;
  }

  /** Whether other devices can reach the host. They can't without --listen, or while this computer has no network. */
  get isReachableByOtherDevices() {
    return this.linkHostName !== "localhost" && this.getCertificate("") !== undefined;
  }

  /** Why other devices can't reach the host although they may use the app. Undefined: they can, or they may not. */
  get unreachableReason(): string | undefined {
    const { listen } = this.listenOptions;
    if (listen === undefined || this.isReachableByOtherDevices) return undefined;
    if (!this._hostCertificateProvider && !this._userCertificateAndKey) return this._userCertificateError;
    return isAnyAddress(listen)
      ? "This computer has no network."
      : `This computer isn't at ${listen} now. If it has a new address, stop the app and run: npm start -- --listen NEW-ADDRESS`;
  }

  /** Returns whether other devices now need another address or port than the one in this origin. */
  isFormerOrigin(origin: string, port: number): boolean {
    return (
      this.isReachableByOtherDevices &&
      origin.startsWith("https:") &&
      !this.hostNames.some((name) => createOrigin("https", name, port) === origin)
    );
  }

  /** Returns the app's URL for other devices, or for browsers on this computer if no other device can reach the host. */
  getSharedBaseUrl(port: number): string {
    if (!this.isReachableByOtherDevices) return getLocalBaseUrl(port);
    return createOrigin("https", this.linkHostName, port);
  }

  /**
   * Returns the certificate that phones install to trust the app under this host name. Undefined: that isn't possible.
   */
  getAuthorityCertificate(name: string): string | undefined {
    return isCertifiableNameOrAddress(name) ? this._hostCertificateProvider?.rootCertificate : undefined;
  }

  getPhoneInstructionsAndFingerprint(): PhoneInstructionsAndFingerprint {
    if (this._userCertificateAndKey) return { text: "On your phone, scan this:" };
    const authorityCertificate = this.getAuthorityCertificate(this.linkHostName);
    if (authorityCertificate) {
      const fingerprint = new X509Certificate(authorityCertificate).fingerprint256.replaceAll(":", " ");
      return {
        text: "On your phone, scan this. If its browser warns you, go on: the page shows how the phone learns to trust this computer.",
        fingerprint,
      };
    }
    return {
      text: `On your phone, scan this. Its browser will warn you, and alerts won't arrive there while the app is closed. To change that, start the app with --cert and --key: ${this.linkHostName} isn't a private address.`,
    };
  }
}
