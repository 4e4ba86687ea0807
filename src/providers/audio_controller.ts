import { platform } from "../platform/platform.ts";

/** The one player of the app's alert sounds. */
export class AudioController {
  /** "../sounds/alerts/tick.wav"; playing is not waited for. */
  play(path: string) {
    platform().hand.play(path);
  }
}
