/**
 * Features of the device on which the client runs, such as clipboard and sound. Calls from background work throw, as
 * they need a client.
 */
export interface ClientDevice {
  /**
   * Copies a text. Resolves when the text is on the clipboard, for which some browsers first require another tap. Pass
   * a text that is still loading as a promise, during the tap or key press: browsers refuse to copy later.
   */
  copyText(text: string | Promise<string>): Promise<void>;
  /** Returns the clipboard's text, or null if the browser denies access. */
  readClipboard(): Promise<string | null>;
  /** Plays a file from "sounds/alerts/". The sound stays silent until the browser allows sounds. */
  playSound(asset: string): void;
  /** Loads the sounds, so that they can be played while the host is offline. */
  preloadSoundsForOffline(assets: readonly string[]): Promise<void>;
  canPlaySound(): boolean;
  canVibrate(): boolean;
  /** Durations in ms, alternating between pause and vibration, beginning with a pause. */
  vibrate(pattern: number[]): void;
  /** Keeps the screen on, or stops doing so. Returns whether the screen is kept on. */
  keepScreenOn(on: boolean): Promise<boolean>;
  /**
   * Returns whether the app may open the URL in the browser or another app. Scripts and private content of this device
   * are refused.
   */
  isUrlSafeToOpen(url: string): boolean;
  /** Opens the URL in the browser or another app. Returns false if `isUrlSafeToOpen` does. */
  openUrlExternally(url: string): boolean;
  shareText(text: string): Promise<"success" | "dismissed" | "unavailable">;
  /** Shares a file through the system's share dialog, together with `text` for apps that accept both. */
  shareFile(
    name: string,
    content: string | Uint8Array,
    type: string,
    text?: string,
  ): Promise<"success" | "dismissed" | "unavailable">;
  /** Downloads the file. Browsers don't reveal whether the user saved it or cancelled. */
  saveFile(name: string, content: string | Uint8Array, type: string): Promise<void>;
  pickFiles(accept: string, several?: boolean): Promise<{ name: string; bytes: Uint8Array }[]>;
  getColorScheme(): "light" | "dark";
  /** Closes a phone's on-screen keyboard, by removing the focus from the text field. */
  closeKeyboard(): void;
  /** Lets the screen rotate with the device, or locks it upright. */
  setRotationAllowed(on: boolean): Promise<void>;
  /**
   * Hides a phone's system bars, if its browser allows that, or shows them again. `keepNavigation`: keeps the bar with
   * the back button.
   */
  setFullScreenOnPhone(on: boolean, keepNavigation: boolean): void;
  /** Requests a high refresh rate or the normal one. Returns whether that worked; no browser offers it yet. */
  requestHighRefreshRate(on: boolean): Promise<boolean>;
  /** Measures the display's refresh rate and returns it as "currentRefreshRate" in Hz. */
  getRefreshRateInfo(): Promise<Record<string, number>>;
}
