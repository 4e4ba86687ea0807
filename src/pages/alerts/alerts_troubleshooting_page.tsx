/*
 * Renders the troubleshooting guide and the live updates tester as two panels, with a tab index
 * choosing the visible one. The buttons of the guide start methods of the page's state object,
 * whose busy flags and result text flow back into the markup because the component is an observer.
 * Each busy flag locks its own button only, so a test and a reset can overlap. The order that
 * matters to the user, reset first and then test again, is given in the text and not enforced by
 * code.
 */
import { mdiBellOutline, mdiProgressClock } from "@mdi/js";
import Button from "@mui/material/Button";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { BounceTabBar } from "../../widgets/common/bounce_tab_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { DeviceNotificationsRow } from "../../widgets/notifications/device_notifications_row.tsx";
import "./alerts.css";
import { AlertsTroubleshootingState } from "./alerts_troubleshooting_state.ts";
import { LiveUpdatesTester } from "./live_updates_tester.tsx";

/**
 * Helps users whose alerts don't arrive, with a test notification, a reset and simulated live updates. Without a cloud,
 * there are no alerts, and the page only tests live updates.
 */
const AlertsTroubleshootingPage = observer(() => {
  // The initializer function makes React build the state object once per mounted page. Built
  // directly in the render, a new object would replace it on each rerender and lose the running
  // flags and the last result. Its methods are bound automatically, so they can be handed to the
  // buttons without a wrapper.
  const [state] = useState(() => new AlertsTroubleshootingState());
  const { hasCloud } = platform().config;
  // Index 0 is the guide and 1 the live updates, matching the order of the `tabs` array below;
  // reordering that array means changing the comparisons with 1 too. Without a cloud the index
  // starts at 1 and stays there, since no tab bar is rendered that could call `setTab`.
  const [tab, setTab] = useState(hasCloud ? 0 : 1);
  // The empty dependency list logs the view on mounting, not on each rerender, such as a tab
  // switch or the end of a test.
  useEffect(() => analytics.logScreenView("alerts_troubleshooting"), []);
  // The two panels are switched differently: the tester is mounted only while its tab is selected,
  // so leaving the tab unmounts it, whereas the guide stays mounted and is merely hidden. The
  // outcome paragraph likewise stays in place while its text is empty, because screen readers
  // announce changes inside an existing `status` element more reliably than a newly inserted one.
  return (
    <PageFrame
      title="Troubleshooting"
      fixedContent={
        hasCloud && (
          <BounceTabBar
            isAtTop
            tabs={[
              { label: "Automatic Notifications", icon: <Icon path={mdiBellOutline} /> },
              { label: "Live Updates", icon: <Icon path={mdiProgressClock} /> },
            ]}
            selectedIndex={tab}
            onTabChanged={setTab}
          />
        )
      }
    >
      {tab === 1 && <LiveUpdatesTester />}
      <div className="k-form al-guide" hidden={tab === 1}>
        <p>
          If you are having issues receiving alerts, it could be due to several causes. This section will guide you to
          try to resolve the problem.
        </p>
        <div className="al-device">
          <DeviceNotificationsRow isHiddenWhenOn />
        </div>
        <p>To start with, please tap the following button to send yourself a test notification:</p>
        <ActionButton text="Test Notification" isBusy={state.isTesting} run={state.testNotification} />
        <p role="status" className="al-outcome">
          {state.testResultText}
        </p>
        <p>
          <b>Did it reach you?</b>
        </p>
        <p>
          If it did, it means the server can reach your device with no issues. However, if you are still not getting
          other app notifications, please verify that they are correctly selected in the Alerts section and that your
          device main settings are not blocking or muting Zendra Kuvo. Otherwise, keep reading.
        </p>
        <p>
          If the test failed or other notifications are not getting in, there might be a communication issue going on
          with the server. Please consider the following steps:
        </p>
        <p>
          1) In case this could be due a misconfiguration at server level, please tap the Soft Reset button below.
          Zendra Kuvo will try to reconfigure your user. If you get a success message, please retry the test
          notification. Otherwise, keep reading.
        </p>
        <ActionButton text="Soft Reset" isBusy={state.isResendingUserData} run={state.resendUserData} />
        <p>2) You can manually force a user reconfiguration in the server by going to Settings in Zendra Kuvo.</p>
        <p>
          Start by reloading your API Key (expand the API section at the top and tap 'Reload'). If that does not solve
          the problem (check once again the Test Notification here), remove your API Key (tap the bin icon) and insert
          it once again.
        </p>
        <p>
          3) Lastly, make sure your device or network configuration (router) is not blocking the Google Cloud or Google
          Services, since the Alerts server is hosted there. Some users might use a firewall to block Google or even
          download the app from an alternative app store; if that's your case, be aware that you might be unable to
          receive Alerts.
        </p>
        <p>
          If all of this fails, there might be a bigger issue happening with your local Zendra Kuvo installation. Please
          consider uninstalling the app and installing it again. Before you do so, make sure you backup whatever option
          you like in the cloud (you can do this in Settings).
        </p>
      </div>
    </PageFrame>
  );
});
export default AlertsTroubleshootingPage;

/**
 * Passes `run` itself to `unawaited`, uncalled, with the button's text as the label. Disabling the
 * button while `isBusy` is true keeps a second tap from starting the same action again. When it is
 * false, `startIcon` receives false, which React renders as nothing.
 */
const ActionButton = ({ text, isBusy, run }: { text: string; isBusy: boolean; run(): Promise<unknown> }) => (
  <Button
    variant="contained"
    disabled={isBusy}
    aria-label={text}
    onClick={() => unawaited(run, text)}
    startIcon={isBusy && <CircularProgress size={16} color="inherit" />}
  >
    {text}
  </Button>
);
