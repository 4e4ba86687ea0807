/*
 * Builds a static page from the platform's configuration, with no state or request of its own. The
 * changelog isn't part of the page: the button opens it as a dialog through the navigation
 * provider.
 */
import { platform } from "../platform/platform.ts";
import { showDialog } from "../providers/navigation.ts";
import { FormSection } from "../widgets/common/form.tsx";
import { PageFrame } from "../widgets/common/page_frame.tsx";

/** Shows the app's version, its privacy information and a link to the changelog. */
export default function AboutPage() {
  // These values shape the privacy text as well as the version line. `gameApi` is parsed only if
  // the local game isn't used, and `new URL` throws on anything but an absolute URL, so a bare
  // host name there would break the page. The text shows the host alone, without scheme or path.
  // Without a cloud, the words about the alert server are left out.
  const { version, buildNumber, usesLocalGame, gameApi, hasCloud } = platform().config;
  return (
    <PageFrame title="About">
      <div className="k-form">
        <p style={{ textAlign: "center", margin: "16px 0" }}>
          <img src="/images/icon.svg" alt="" width={72} height={72} />
          <br />
          <b className="k-big">Zendra Kuvo</b>
          <br />
          <span className="k-quiet">
            Version {version} ({buildNumber})
          </span>
        </p>
        <p>
          A companion for players of Zendra: your state in the game at a glance, and the game itself in its own browser.
        </p>
        <hr />
        <FormSection title="Privacy">
          <p>
            Your key, your settings and your login are kept on your own computer, in files that only your account can
            read. The key is sent to the game's API ({usesLocalGame ? "here the local game" : new URL(gameApi).host})
            {hasCloud && ", to the server of your alerts"} and to the outside services that you use. Remove it at any
            time in Settings.
          </p>
        </FormSection>
        <p style={{ marginTop: 20, textAlign: "center" }}>
          <button
            type="button"
            className="k-tap k-blue"
            style={{ minHeight: 44 }}
            onClick={() => showDialog("LatestChangesDialog", {})}
          >
            <b>What is new?</b>
          </button>
        </p>
      </div>
    </PageFrame>
  );
}
