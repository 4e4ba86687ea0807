import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { errorText, log } from "../src/utils/log.ts";
import type { Access } from "./access.ts";
import { replaceFileOrThrow } from "./files/atomic_files.ts";
import type { PhoneInstructionsAndFingerprint } from "./server_address.ts";

export interface SignInLink {
  /** URL with a one-time code that signs in one browser. */
  address: string;
  /** Path of a private HTML file that redirects to the sign-in URL. Set when the app should be opened in a browser. */
  redirectFilePath?: string;
  /** Sign-in link for phones. Missing while other devices can't reach the host. */
  phoneLink?: PhoneSignInLink;
}

export interface PhoneSignInLink extends PhoneInstructionsAndFingerprint {
  address: string;
}

/**
 * Creates sign-in links. A process's arguments are visible to every account on the computer, so browsers are started
 * with the path of a private redirect file instead of the URL.
 */
export class SignInLinkFactory {
  private readonly _redirectFilesFolder: string;
  private readonly _access: Access;
  private readonly _getBaseUrl: () => string;

  /** `getBaseUrl` returns the app's current URL, which changes with the network. */
  constructor(folder: string, access: Access, getBaseUrl: () => string) {
    this._redirectFilesFolder = join(folder, "host", "ways_in");
    this._access = access;
    this._getBaseUrl = getBaseUrl;
    // Deletes redirect files that a killed host left behind.
    rmSync(this._redirectFilesFolder, { recursive: true, force: true });
  }

  /** `pagePath`: path of the page that the link opens. */
  create(pagePath = "/"): SignInLink {
    return { address: this._createUrl(this._access.createOneTimeCode(), pagePath) };
  }

  async createWithRedirectFile(): Promise<SignInLink> {
    const redirectFile = join(this._redirectFilesFolder, `${randomUUID()}.html`);
    const address = this._createUrl(this._access.createOneTimeCode(() => rmSync(redirectFile, { force: true })));
    const redirectScript = `<script>location.replace("${address}")</script>`;
    try {
      await replaceFileOrThrow(
        redirectFile,
        `<!doctype html><meta charset="utf-8"><title>Zendra Kuvo</title>${redirectScript}`,
      );
      return { address, redirectFilePath: redirectFile };
    } catch (error) {
      log(`sign-in link: ${errorText(error)}`, "host");
      return { address };
    }
  }

  private _createUrl = (code: string, pagePath = "/") => `${this._getBaseUrl()}${pagePath}#code=${code}`;
}
