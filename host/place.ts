import { X509Certificate } from "node:crypto";
import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import { createSecureContext } from "node:tls";
import { errorText } from "../src/utils/log.ts";
import { type CertificateAndKey, canCertify, HostCertificate } from "./certificate.ts";
import { StartError } from "./configuration.ts";
import { networkAddresses } from "./network_names.ts";
import type { Options } from "./options.ts";

const own = ["localhost", "127.0.0.1"];

function readGiven(cert: string, key: string): CertificateAndKey {
  try {
    const given = { cert: readFileSync(cert, "utf8"), key: readFileSync(key, "utf8") };
    createSecureContext(given);
    return given;
  } catch (error) {
    throw new StartError(`The certificate can't be used: ${errorText(error)}`);
  }
}

/** Returns the host names in a certificate, without wildcard names. */
const namesIn = ({ subjectAltName = "" }: X509Certificate) =>
  Array.from(subjectAltName.matchAll(/\bDNS:([^\s,*]+)/g), ([, name = ""]) => name.toLowerCase());

/** Instructions for opening the app on a phone. */
export interface PhoneAdvice {
  text: string;
  /** Fingerprint of the certificate that the phone installs, for comparison on the phone. */
  fingerprint?: string;
}

/**
 * The host's addresses, host names and TLS certificate. Without --listen, the app is only available on this computer,
 * over plain HTTP.
 */
export class Place {
  /** IP address that the server listens on. */
  readonly address: string;
  /** Host names and IP addresses under which browsers may open the app. */
  names = own;
  /** Host name or IP address in links for the user. */
  shown = "localhost";
  secure: CertificateAndKey | undefined;
  private _given: CertificateAndKey | undefined;
  private readonly _files: { cert: string; key: string } | undefined;
  private readonly _certificate: HostCertificate | undefined;

  constructor({ listen, cert, key }: Options, folder: string) {
    if (!cert !== !key) throw new StartError("--cert and --key go together");
    if (cert && listen === undefined) throw new StartError("--cert and --key need --listen");
    this.address = listen ?? "127.0.0.1";
    if (listen === undefined) return;
    if (cert && key) {
      this._files = { cert, key };
      this._given = readGiven(cert, key);
    } else this._certificate = new HostCertificate(folder);
  }

  /** Updates the host names and the certificate, as a laptop may have moved to another network. */
  async look() {
    if (!this._given && !this._certificate) return;
    this._readRenewed();
    const isAll = this.address === "0.0.0.0" || this.address === "::";
    const reached = isAll ? networkAddresses() : [this.address];
    const given = this._given && new X509Certificate(this._given.cert);
    const proven = given ? namesIn(given) : [];
    this.names = [...new Set([...reached, ...proven, ...own])];
    this.shown = reached[0] ?? "localhost";
    // Browsers reject a certificate that doesn't name the address, so links use a name from the certificate.
    if (given && !(isIP(this.shown) ? given.checkIP(this.shown) : given.checkHost(this.shown)))
      this.shown = proven.find((name) => !own.includes(name)) ?? this.shown;
    this.secure = this._given ?? (await this._certificate?.getCertificate(this.names));
  }

  /**
   * Reloads the user's certificate files. Such certificates are renewed every few weeks, while the host keeps running.
   */
  private _readRenewed() {
    if (!this._files) return;
    try {
      const { cert, key } = readGiven(this._files.cert, this._files.key);
      if (cert !== this._given?.cert || key !== this._given.key) this._given = { cert, key };
    } catch {
      // Ignored: one of the two files may still be being written.
    }
  }

  urlWith(port: number): string {
    const host = this.shown.includes(":") ? `[${this.shown}]` : this.shown;
    return `${this.secure ? "https" : "http"}://${host}:${port}`;
  }

  /**
   * Returns the certificate that phones install to trust the app under this host name. Undefined: that isn't possible.
   */
  authorityFor(name: string): string | undefined {
    return canCertify(name) ? this._certificate?.rootCertificate : undefined;
  }

  adviceForPhones(): PhoneAdvice {
    if (this._given) return { text: "On your phone, scan this:" };
    const authority = this.authorityFor(this.shown);
    if (authority) {
      const fingerprint = new X509Certificate(authority).fingerprint256.replaceAll(":", " ");
      return {
        text: "On your phone, scan this. If its browser warns you, go on: the page shows how the phone learns to trust this computer.",
        fingerprint,
      };
    }
    return {
      text: `On your phone, scan this. Its browser warns you, and no alerts reach it while the app is closed: for ${this.shown}, which is no private address, that takes --cert and --key.`,
    };
  }
}
