import { X509Certificate } from "node:crypto";
import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import { createSecureContext } from "node:tls";
import { errorText } from "../src/utils/log.ts";
import { canVouchFor, OwnCertificate, type Pair } from "./certificate.ts";
import { StartError } from "./configuration.ts";
import { networkAddresses } from "./network_names.ts";
import type { Options } from "./options.ts";

const own = ["localhost", "127.0.0.1"];

function readGiven(cert: string, key: string): Pair {
  try {
    const given = { cert: readFileSync(cert, "utf8"), key: readFileSync(key, "utf8") };
    createSecureContext(given);
    return given;
  } catch (error) {
    throw new StartError(`The certificate can't be used: ${errorText(error)}`);
  }
}

/** The names that it proves; one with a "*" stands for none. */
const namesIn = ({ subjectAltName = "" }: X509Certificate) =>
  Array.from(subjectAltName.matchAll(/\bDNS:([^\s,*]+)/g), ([, name = ""]) => name.toLowerCase());

/** What a phone's player should know before they open the app. */
export interface PhoneAdvice {
  text: string;
  /** Of what the phone installs, to compare there. */
  fingerprint?: string;
}

/** Where the app can be opened, and how it proves who it is. On this machine alone that needs no certificate. */
export class Place {
  /** What the server listens on. */
  readonly address: string;
  /** The host names that the page may be opened under. */
  names = own;
  /** The one for the player. */
  shown = "localhost";
  secure: Pair | undefined;
  private _given: Pair | undefined;
  private readonly _files: { cert: string; key: string } | undefined;
  private readonly _certificate: OwnCertificate | undefined;

  constructor({ listen, cert, key }: Options, folder: string) {
    if (!cert !== !key) throw new StartError("--cert and --key go together");
    if (cert && listen === undefined) throw new StartError("--cert and --key need --listen");
    this.address = listen ?? "127.0.0.1";
    if (listen === undefined) return;
    if (cert && key) {
      this._files = { cert, key };
      this._given = readGiven(cert, key);
    } else this._certificate = new OwnCertificate(folder);
  }

  /** Looks which addresses the computer has by now: a laptop moves from one network to another. */
  async look() {
    if (!this._given && !this._certificate) return;
    this._readRenewed();
    const isAll = this.address === "0.0.0.0" || this.address === "::";
    const reached = isAll ? networkAddresses() : [this.address];
    const given = this._given && new X509Certificate(this._given.cert);
    const proven = given ? namesIn(given) : [];
    this.names = [...new Set([...reached, ...proven, ...own])];
    this.shown = reached[0] ?? "localhost";
    // Browsers that know the certificate would refuse it at an address that it doesn't name.
    if (given && !(isIP(this.shown) ? given.checkIP(this.shown) : given.checkHost(this.shown)))
      this.shown = proven.find((name) => !own.includes(name)) ?? this.shown;
    this.secure = this._given ?? (await this._certificate?.pairFor(this.names));
  }

  /** Such certificates last for weeks only, and the host runs for longer. */
  private _readRenewed() {
    if (!this._files) return;
    try {
      const { cert, key } = readGiven(this._files.cert, this._files.key);
      if (cert !== this._given?.cert || key !== this._given.key) this._given = { cert, key };
    } catch {
      // Perhaps one of the two is only just being written.
    }
  }

  urlWith(port: number): string {
    const host = this.shown.includes(":") ? `[${this.shown}]` : this.shown;
    return `${this.secure ? "https" : "http"}://${host}:${port}`;
  }

  /** What a phone installs to trust the app under this name, if that is possible. */
  authorityFor(name: string): string | undefined {
    return canVouchFor(name) ? this._certificate?.root : undefined;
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
