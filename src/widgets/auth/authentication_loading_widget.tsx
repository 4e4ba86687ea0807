import { mdiCheckCircle, mdiRadioboxBlank, mdiRadioTower } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import { Icon } from "../common/icon.tsx";
import "./auth.css";

const sessionRestoreSteps = [
  "Checking existing session",
  "Reconnecting...",
  "Still trying...",
  "Checking local data",
  "Syncing from cloud",
  "Creating new session",
];

const iconByStepStatus = {
  pending: <Icon path={mdiRadioboxBlank} />,
  active: <CircularProgress size={18} thickness={5} color="inherit" />,
  completed: <Icon path={mdiCheckCircle} />,
};

interface LoadingProps {
  secondsLeft: number;
  isCreatingUser: boolean;
}

/**
 * Shows the steps in which the user's cloud account is restored, and the seconds left. The current step depends only on
 * the time left, not on the real progress.
 */
export default function AuthenticationLoadingWidget({ secondsLeft, isCreatingUser }: LoadingProps) {
  const activeStepIndex = isCreatingUser
    ? sessionRestoreSteps.length - 1
    : Math.min(4, Math.floor((15 - secondsLeft) / 3));
  return (
    <section className="k-auth">
      <h1>Syncing your session...</h1>
      <CircularProgress color="inherit" />
      <div className="k-signal" aria-hidden>
        <span>
          <i />
          <i />
          <i />
          <Icon path={mdiRadioTower} />
        </span>
        <img src="/images/icon-192.png" alt="" />
      </div>
      <p>
        We're reloading your preferences from the server
        {/*
         * Only the current step is announced. Screen readers would otherwise read the whole view again every second.
         */}
        <span className="k-heard" role="status">
          {sessionRestoreSteps[activeStepIndex]}
        </span>
      </p>
      <p className="k-quiet">
        <i>Please keep the app open ({secondsLeft}s)</i>
      </p>
      <ol>
        {sessionRestoreSteps.map((stepLabel, stepIndex) => {
          const stepStatus =
            stepIndex === activeStepIndex ? "active" : stepIndex < activeStepIndex ? "completed" : "pending";
          return (
            <li key={stepLabel} className={stepStatus} aria-current={stepStatus === "active" ? "step" : undefined}>
              {iconByStepStatus[stepStatus]}
              {stepLabel}
            </li>
          );
        })}
      </ol>
    </section>
  );
}
