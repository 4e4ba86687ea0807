/*
 * Holds the explanations that the alerts page opens from its info buttons. Apart from the text
 * about retaliation alerts, which depends on the user's access to the faction's API, the content
 * is fixed. The short note about expiry uses the general explanation dialog, while the three
 * longer ones about retaliation share a scrolling frame. None of them changes a setting, so
 * closing them has no effect beyond the dialog itself.
 */
import Button from "@mui/material/Button";
import type { ReactNode } from "react";
import type { Pages } from "../../config/pages.ts";
import { ExplanationDialog } from "../../widgets/common/explanation_dialog.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

/** Explains that all alerts are switched off after five days without using the app. */
export const AlertsExpiryExplanation = () => (
  <ExplanationDialog
    icon={null}
    title="Alerts"
    paragraphs={[
      "Note: if you don't use Zendra Kuvo for more than 5 days, all notifications will be turned off automatically.",
      "This is to prevent the over usage of resources. Please make sure you return back to the app once a week to get uninterrupted service.",
    ]}
    closesOnOutsideTap
  />
);

/**
 * Frame for texts that may be taller than the window. Just the inner div scrolls, limited to 60%
 * of the window's height, while the button is passed separately as an action and so isn't part of
 * the scrolled text. Its direct children become grid items with a gap of 12 pixels, which is why
 * callers pass plain paragraphs without margins.
 */
function ScrollableExplanationDialog({ title, children }: { title: string; children: ReactNode }) {
  // The handle belongs to the page or dialog around this component, so the frame works just inside
  // an opened dialog.
  const { close } = usePageHandle();
  return (
    <KuvoDialog title={title} onClose={() => close()} actions={<Button onClick={() => close()}>Understood</Button>}>
      <div style={{ maxHeight: "60vh", overflowY: "auto", display: "grid", gap: 12, paddingBottom: 10 }}>
        {children}
      </div>
    </KuvoDialog>
  );
}

/**
 * Chooses the text by the access that was known when the dialog was opened. The value comes as a
 * prop, so a check that ends later doesn't change the open dialog. During "checking" it shows the
 * condition alone and claims nothing about the user's rights. Every value besides "checking" and
 * "granted" ends in the last branch, and so would a newly added one.
 */
export function RetalsGeneralExplanation({ factionAccess }: Pages["RetalsGeneralExplanation"]) {
  // Used in all three branches, in two of them with another sentence right after it, so it has to
  // remain a complete sentence with its full stop.
  const accessCondition =
    "For retaliation notifications to work, at least one member of your faction with API access privileges must have this alert active in Zendra Kuvo.";
  return (
    <ScrollableExplanationDialog title="Retaliation alerts">
      <p>
        NOTE: you will not receive retaliation alerts when traveling, nor when the attack took place abroad and you are
        in Zendra, nor if the attack took place in Zendra and you are abroad.
      </p>
      <p>
        However, due to API limits, you might receive spurious notifications when you are abroad but in a different
        country from the attack.
      </p>
      <p>
        Depending on your API permissions, more detailed information about the attack, location, etc., will be available
        in the Chaining section of the app, as explained below:
      </p>
      {factionAccess === "checking" ? (
        <p>{accessCondition}</p>
      ) : factionAccess === "granted" ? (
        <>
          <p className="k-green">
            <b>You HAVE Faction API access</b>
          </p>
          <p>{accessCondition} This can be you or any other member.</p>
          <p>
            Members of your faction with no Faction API access will be able to receive notifications, but they won't be
            able to access the Retaliation target list (in Chaining).
          </p>
        </>
      ) : (
        <>
          <p className="k-red">
            <b>You DO NOT HAVE Faction API access</b>
          </p>
          <p>
            {accessCondition} If this condition is not met at some point, Zendra Kuvo will notify you about it so that
            you can discuss this internally.
          </p>
          <p>
            As you have no Faction API access, but the above criteria is met, you will be able to receive notifications,
            but you won't be able to access the Retaliation target list (in Chaining).
          </p>
        </>
      )}
    </ScrollableExplanationDialog>
  );
}

/** Explains the setting that opens the attack page when the user taps a retaliation notification with one target. */
export const RetalsNotificationTapExplanation = () => (
  <ScrollableExplanationDialog title="Retaliation notification">
    <p>
      By default, on tapping a retaliation notification you will be redirected to the Retaliation section (inside of
      Chaining); this is independent of how many targets are available for retaliation at the same time.
    </p>
    <p>In this section you can have a look at the stats, target status, etc.</p>
    <p>
      However, if you enable this option, retaliation notifications with a single target will automatically open the
      browser and take you straight to the attack page.
    </p>
    <p>NOTE: this will have no effect if you have no faction API permissions, as the browser will open in any case.</p>
  </ScrollableExplanationDialog>
);

/** Explains the setting by which the user's API key serves the faction's alerts while the user gets none. */
export const ShareKeyWithoutRetalAlertsExplanation = () => (
  <ScrollableExplanationDialog title="Retaliation API Faction permissions donor">
    <p>
      As explained in the Retalation Alerts information dialog, as a member of your faction with the required Faction
      API access, your API key send retaliation notifications to faction members. This will work as long as retalation
      alerts are active.
    </p>
    <p>
      However, if you personally would prefer NOT to receive these notifications but continue to act as a Faction API
      permission donor (so that the server can still notify other members), make sure to activate this option.
    </p>
  </ScrollableExplanationDialog>
);
