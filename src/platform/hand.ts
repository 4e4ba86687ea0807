/** What belongs to the device in the player's hand: the page does it itself. Without a page each call is refused. */
export interface Hand {
  /**
   * Resolves when it is on the clipboard, for which some browsers want a tap of its own first. A text that is still on
   * its way is given as a promise, and at once: they let the app write only within the tap or key press that asks for it.
   */
  copy(text: string | Promise<string>): Promise<void>;
  /** Null when the browser doesn't let us read. */
  paste(): Promise<string | null>;
  /** Plays "sounds/alerts/<name>"; nothing is heard until the browser allows sound. */
  play(asset: string): void;
  /** Fetches these sounds now, so that they play while the host is away too. */
  keepSounds(assets: readonly string[]): Promise<void>;
  soundAllowed(): boolean;
  canVibrate(): boolean;
  /** Begins with a wait, as the phone's own patterns do. */
  vibrate(pattern: number[]): void;
  /** Keeps the screen on while held; tells whether it does. */
  holdScreen(on: boolean): Promise<boolean>;
  /** Pages and other apps; never scripts, and nothing that only this device may read. */
  canOpen(url: string): boolean;
  openOutside(url: string): boolean;
  shareText(text: string): Promise<"success" | "dismissed" | "unavailable">;
  /** `text` goes along with it, for apps that take both. */
  shareFile(
    name: string,
    content: string | Uint8Array,
    type: string,
    text?: string,
  ): Promise<"success" | "dismissed" | "unavailable">;
  /** Gives it to the browser, which doesn't tell whether it was saved or the player has cancelled that. */
  saveFile(name: string, content: string | Uint8Array, type: string): Promise<void>;
  pickFiles(accept: string, several?: boolean): Promise<{ name: string; bytes: Uint8Array }[]>;
  brightness(): "light" | "dark";
  /** Takes the focus from the field that has it. */
  closeKeyboard(): void;
  allowRotation(on: boolean): Promise<void>;
  /** Hides a phone's own bars, where its browser lets a page do that, or brings them back. */
  fillScreen(on: boolean, keepNavigation: boolean): void;
  /** Whether the display follows; a browser chooses its rate itself. */
  requestHighRefreshRate(on: boolean): Promise<boolean>;
  /** "currentRefreshRate" in Hz, measured. */
  refreshRateInfo(): Promise<Record<string, number>>;
}
