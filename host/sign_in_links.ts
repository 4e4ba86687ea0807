import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { errorText, log } from "../src/utils/log.ts";
import type { Access } from "./access.ts";
import { replaceFileOrThrow } from "./files/atomic_files.ts";
import type { PhoneInstructionsAndFingerprint } from "./server_address.ts";

export interface SignInLink {
  /** URL with a one-time code that signs in one browser on this computer. */
  address: string;
  /** Path of a private HTML file that redirects to the sign-in URL. Set when the app should be opened in a browser. */
  redirectFilePath?: string;
  /** Sign-in link for phones. Missing while other devices can't reach the host. */
  phoneLink?: PhoneSignInLink;
  /** Whether other devices may use the app. Missing in links that are only opened on this computer. */
  acceptsOtherDevices?: boolean;
  /** Why there is no `phoneLink` although other devices may use the app. */
  unreachableReason?: string;
  /** Hash of the configuration with which the host was started, see `hashConfiguration`. */
  configurationHash?: string;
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
  private readonly _localBaseUrl: string;
  private readonly _getSharedBaseUrl: () => string;

  /**
   * `localBaseUrl`: the app's URL for browsers on this computer. `getSharedBaseUrl` returns the current one for other
   * devices, which changes with the network.
   */
  constructor(folder: string, access: Access, localBaseUrl: string, getSharedBaseUrl: () => string) {
    this._redirectFilesFolder = join(folder, "host", "ways_in");
    this._access = access;
    this._localBaseUrl = localBaseUrl;
    this._getSharedBaseUrl = getSharedBaseUrl;
    // Deletes files that a killed host left behind.
    this.deleteRedirectFiles();
  }

  deleteRedirectFiles() {
    rmSync(this._redirectFilesFolder, { recursive: true, force: true });
  }

  /** Creates a link for a browser on this computer. */
  createLocal(): SignInLink {
    return { address: this._createLocalUrl() };
  }

  /** Returns a URL with a one-time code for a browser on any device. `pagePath`: path of the page that it opens. */
  createSharedUrl(pagePath = "/"): string {
    return `${this._getSharedBaseUrl()}${pagePath}#code=${this._access.createOneTimeCode()}`;
  }

  /** Returns a URL that leads a browser from a former address of this computer to the present one. */
  createUrlForMovedBrowser(browserId: string): string {
    return `${this._getSharedBaseUrl()}/#code=${this._access.createCodeForMovedBrowser(browserId)}`;
  }

  /** Creates a link for a browser on this computer, with a file that opens it. */
  async createLocalWithRedirectFile(): Promise<SignInLink> {
    const redirectFile = join(this._redirectFilesFolder, `${randomUUID()}.html`);
    const address = this._createLocalUrl(() => rmSync(redirectFile, { force: true }));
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

  private _createLocalUrl = (onCodeInvalidated?: () => void) =>
    `${this._localBaseUrl}/#code=${this._access.createOneTimeCode(onCodeInvalidated)}`;
}
