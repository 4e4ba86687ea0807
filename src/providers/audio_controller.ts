import { platform } from "../platform/platform.ts";

/** Plays the app's alert sounds. */
export class AudioController {
  /** Starts a sound file, such as "../sounds/alerts/tick.wav", without waiting for its end. */
  play(path: string) {
    platform().clientDevice.playSound(path);
  }
}
