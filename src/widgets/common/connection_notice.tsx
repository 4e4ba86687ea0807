import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { findCreatedInstance } from "../../config/registry.ts";
import type { HostConnection } from "../../platform/host_connection.ts";
import { platform } from "../../platform/platform.ts";
import { watcherSwitchedOnSoundUrl } from "../../providers/chain/alert_level_signals.ts";
import type { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { reloadClient } from "../../services/reload_client.ts";
import { offerTextsToCopy, reloadReason, textsToCopyStream } from "../../services/texts_to_copy.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { findUnsavedFields } from "../../utils/unsaved_fields.ts";
import { noAutoCorrectProps } from "./no_auto_correct.ts";
import { FullScreenCover, NoticeWithButton } from "./notice_layouts.tsx";
import { OfferedTexts, TextsToCopyNotice } from "./texts_to_copy_notice.tsx";
import { useClockValue } from "./use_clock_value.ts";
import { useStreamValue } from "./use_stream.ts";

const connectingText = <p>Connecting to your computer...</p>;

/** Shows why the app can't reach the host. While it can, lets the user copy texts that aren't stored. */
export function ConnectionProblemNotice({ connection }: { connection: HostConnection }) {
  const state = useStreamValue(connection.stateStream);
  const textsToCopy = useStreamValue(textsToCopyStream);
  if (state === "connecting") return null;
  if (state === "open" && textsToCopy.length > 0) return <OfferedTexts texts={textsToCopy} />;
  if (state === "open") return <SlowHostNotice connection={connection} />;
  if (state === "restarted") return <ReloadAfterHostRestart />;
  if (state === "outdated") return <ReloadOutdatedClient />;
  if (state === "lost") return <LostConnectionNotice />;
  return (
    <FullScreenCover>
      {(state === "elsewhere" || state === "takingOver") && <SoundingAlarms connection={connection} />}
      {state === "takingOver" && connectingText}
      {state === "elsewhere" && (
        <>
          <h1>Last used elsewhere</h1>
          <p>Zendra Kuvo runs in one window at a time. Click to continue here.</p>
          <button type="button" onClick={() => connection.takeOver()}>
            Use it here
          </button>
        </>
      )}
      {state === "signedOut" && <SignInCodeForm connection={connection} />}
      {state === "socketBlocked" && <BlockedWebSocketNotice />}
    </FullScreenCover>
  );
}

function describeWatcher(
  { watchDefcon, clockText, panicTargets }: ChainStatusController,
  isConnected: boolean,
): string {
  if (!isConnected) return "This device has no connection and can't watch the chain.";
  if (watchDefcon === "apiFail") return "The chain watcher waits for an answer from the game.";
  if (!/^(orange|red|panic)/.test(watchDefcon)) return "The chain watcher is on.";
  const canAttack = watchDefcon === "panic" && panicTargets.length > 0;
  return `The chain ends in ${clockText}!${canAttack ? " Click to attack." : ""}`;
}

/** Explains why a waiting client makes sounds. The user can stop alarms here without using the app here. */
const SoundingAlarms = observer(({ connection }: { connection: HostConnection }) => {
  const isConnected = useStreamValue(connection.isSocketOpenStream);
  const watcher = findCreatedInstance("ChainStatusController");
  const alarms = findCreatedInstance("RingingAlarms");
  return (
    <>
      {alarms && alarms.ringingAlarms.length > 0 && (
        <section className="k-sounding">
          <h1>Alarm</h1>
          {[...new Set(alarms.ringingAlarms.map(({ message }) => message))].map((message) => (
            <p key={message}>{message}</p>
          ))}
          <button
            type="button"
            onClick={(event) => {
              event.stopPropagation();
              alarms.stopAllAlarms();
            }}
          >
            Stop
          </button>
        </section>
      )}
      {watcher?.watcherActive && (
        <section className="k-sounding">
          <p>{describeWatcher(watcher, isConnected)}</p>
          {watcher.watcherSettings.sound && <SilenceNotice />}
        </section>
      )}
    </>
  );
});

/** Shown while the browser blocks sounds, as it does until the user's first tap in the page. */
function SilenceNotice() {
  const [hasTappedForSound, setHasTappedForSound] = useState(false);
  const { canPlaySound, playSound } = platform().clientDevice;
  if (hasTappedForSound || canPlaySound()) return null;
  return (
    <>
      <p>Your browser keeps its alarms silent.</p>
      <button
        type="button"
        onClick={(event) => {
          // A click on the rest of the page moves the app here.
          event.stopPropagation();
          playSound(watcherSwitchedOnSoundUrl);
          setHasTappedForSound(true);
        }}
      >
        Tap for sound
      </button>
    </>
  );
}

/**
 * Whether a request failed because the browser refused the host's certificate. Then the TLS handshake has taken some
 * time, and the browser has sent nothing after it. If the host doesn't answer, there was no handshake, and its start is
 * 0 or equals its end. If only the response was lost, the request began after the handshake.
 */
const isCertificateRefusal = (request: PerformanceResourceTiming) =>
  request.responseStatus === 0 &&
  request.secureConnectionStart > 0 &&
  request.connectEnd > request.secureConnectionStart &&
  request.requestStart < request.connectEnd;

/**
 * Shows that the connection is being restored. After a renewal of the host's certificate, Firefox users have to accept
 * the new one, which Firefox only offers when the page is loaded.
 */
function LostConnectionNotice() {
  const [isCertificateRefused, setIsCertificateRefused] = useState(false);
  useEffect(() => {
    const observer = new PerformanceObserver((requests) => {
      if ((requests.getEntries() as PerformanceResourceTiming[]).some(isCertificateRefusal))
        setIsCertificateRefused(true);
    });
    observer.observe({ type: "resource" });
    return () => observer.disconnect();
  }, []);
  if (!isCertificateRefused) {
    return (
      <div className="k-lost" role="status">
        Connecting to your computer again...
      </div>
    );
  }
  return (
    <NoticeWithButton buttonText="Reload" onClick={reloadClient}>
      Your browser doesn't accept your computer's certificate, which is renewed once a year. Reload to accept the new
      one.
    </NoticeWithButton>
  );
}

/**
 * Shows that the host is slow to answer, before the connection counts as lost. Without this notice a tap would seem to
 * do nothing.
 */
function SlowHostNotice({ connection }: { connection: HostConnection }) {
  const isHostSlow = useStreamValue(connection.isHostSlowStream);
  return (
    isHostSlow && (
      <div className="k-lost" role="status">
        Waiting for your computer...
      </div>
    )
  );
}

const signInErrors = {
  refused: "This address or code doesn't work: it is incomplete, was used already, or is older than ten minutes.",
  away: "Your computer doesn't answer. Try again in a moment.",
};

/**
 * Lets the user enter the address or code that signs this browser in. An app on a phone's home screen needs the field:
 * it has no address bar and doesn't share the browser's sign-in.
 */
function SignInCodeForm({ connection }: { connection: HostConnection }) {
  const [addressOrCode, setAddressOrCode] = useState("");
  const [signInState, setSignInState] = useState<keyof typeof signInErrors | "asking" | null>(null);
  const signIn = async () => {
    setSignInState("asking");
    const isSignedIn = await connection.signInWithLink(addressOrCode).catch(() => null);
    if (!isSignedIn) setSignInState(isSignedIn === null ? "away" : "refused");
  };
  return (
    <>
      <h1>This browser isn't let in</h1>
      <p>
        It needs an address that works once, within ten minutes; afterwards this browser is known. Where the app is open
        already, its settings have one under "Let another browser in". Or run <code>npm start</code> on your computer,
        also if the app runs, and open what it prints, or scan its QR code with your phone.
      </p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          unawaited(signIn(), "sign in");
        }}
      >
        <input
          aria-label="Address or code"
          placeholder="Address or code"
          autoComplete="off"
          {...noAutoCorrectProps}
          value={addressOrCode}
          onChange={({ target }) => setAddressOrCode(target.value)}
        />
        {signInState && signInState !== "asking" && <p role="alert">{signInErrors[signInState]}</p>}
        <button type="submit" disabled={signInState === "asking" || addressOrCode.trim() === ""}>
          {signInState === "asking" ? "Asking your computer..." : "Let me in"}
        </button>
      </form>
    </>
  );
}

/** Returns whether any of the user's unsaved text is on a visible page, or null if there is none. */
function getUnsavedTextVisibility(): "visible" | "hidden" | null {
  const unsavedFields = findUnsavedFields();
  if (unsavedFields.length === 0) return null;
  return unsavedFields.some((field) => field.checkVisibility()) ? "visible" : "hidden";
}

/**
 * Returns what the user was typing on a web page when the host ended. The web page is lost, but the app's own input
 * element for typing still has the text.
 */
const findLostWebPageDrafts = () =>
  [...document.querySelectorAll<HTMLTextAreaElement>("textarea[data-draft]")]
    .map(({ value }) => value)
    .filter((text) => text.trim() !== "");

/**
 * Reloads the app after the host was restarted, because the page belongs to the former host. If the user has unsaved
 * text, they can finish or copy it first.
 */
function ReloadAfterHostRestart() {
  const [lostDrafts] = useState(findLostWebPageDrafts);
  const unsavedTextVisibility = useClockValue(getUnsavedTextVisibility);
  useEffect(() => {
    if (!unsavedTextVisibility && lostDrafts.length === 0) reloadClient();
  }, [unsavedTextVisibility, lostDrafts]);
  if (!unsavedTextVisibility && lostDrafts.length > 0) {
    return (
      <TextsToCopyNotice
        title="The game's page has closed"
        texts={lostDrafts.map((text) => ({ text }))}
        buttonText="Reload the app"
        onClose={reloadClient}
      >
        The app was restarted on your computer and has to reload here. Copy what you were writing:
      </TextsToCopyNotice>
    );
  }
  if (unsavedTextVisibility === "hidden") {
    return (
      <NoticeWithButton buttonText="Reload anyway" onClick={reloadClient}>
        The app has to reload. What you wrote on another page isn't stored yet.
      </NoticeWithButton>
    );
  }
  // Shows the notice in a single line, so that it doesn't cover the field in which the user is typing.
  return (
    unsavedTextVisibility && (
      <div className="k-lost" role="status">
        This page reloads when you are done writing
      </div>
    )
  );
}

/** Matches API keys, which shouldn't be readable on the screen. The user can enter the key again. */
const apiKeyPattern = /^\w{16,}$/;

/** Returns what the user sees above a field: the title of its dialog, and its label. */
function getFieldName(field: HTMLInputElement): string {
  const dialog = field.closest("[role=dialog]");
  const dialogTitle = document.getElementById(dialog?.getAttribute("aria-labelledby") ?? "")?.textContent;
  const label = field.labels?.[0]?.textContent || field.getAttribute("aria-label");
  return [dialogTitle, label].filter(Boolean).join(": ");
}

/**
 * Reloads the app after another device or window has used it, or when the host plays another game now. Doesn't wait
 * until the user has saved their text: this page can no longer store anything, and the chain watcher is off until
 * the reload. `OfferedTexts` then shows the text.
 */
function ReloadOutdatedClient() {
  useEffect(() => {
    const unsavedTexts = findUnsavedFields()
      .filter(({ type, value }) => value && type !== "password" && !apiKeyPattern.test(value.trim()))
      .map((field) => ({ name: getFieldName(field), text: field.value, reason: reloadReason }));
    offerTextsToCopy(unsavedTexts);
    reloadClient();
  }, []);
  return <FullScreenCover>{connectingText}</FullScreenCover>;
}

/**
 * Shown when the host answers HTTP requests, but WebSocket connections fail. Some browsers accept an untrusted
 * certificate for pages, but never for WebSockets.
 */
function BlockedWebSocketNotice() {
  const isSecure = location.protocol === "https:";
  return (
    <>
      <h1>No lasting connection</h1>
      <p>
        {isSecure
          ? "Your computer answers, but this browser accepts its certificate for pages only, or a proxy stands between them."
          : "Your computer answers, but a proxy or an extension of this browser lets no WebSocket through to it."}
      </p>
      <p>The app opens by itself as soon as it gets through.</p>
      {isSecure && (
        <button type="button" onClick={() => location.assign("/trust")}>
          Make this device trust your computer
        </button>
      )}
    </>
  );
}
