/*
 * Turns the state of `AuthRecovery` into nothing, the loading view or the timeout view, laid over
 * the app. Each view's code is imported lazily.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { lazyView } from "../common/lazy_view.tsx";

const AuthenticationLoadingWidget = lazyView(() => import("./authentication_loading_widget.tsx"));
const AuthenticationTimeoutWidget = lazyView(() => import("./authentication_timeout_widget.tsx"));

/** Covers the app while the user's cloud account is being restored, which is rarely necessary. */
export const AuthRecoveryWidget = observer(() => {
  // Reading these inside the observer's render makes MobX render again when an observable one
  // changes. `closeRecoveryScreen` is detached from its object here, so it must work without
  // `this`.
  const { recoveryScreen, secondsUntilScreenCloses, isSettingUpNewUser, closeRecoveryScreen } = the("AuthRecovery");
  if (!recoveryScreen) return null;
  return (
    <div style={{ position: "absolute", inset: 0, zIndex: 1, overflow: "auto", background: "var(--canvas)" }}>
      {recoveryScreen === "waiting" ? (
        <AuthenticationLoadingWidget secondsLeft={secondsUntilScreenCloses} isCreatingUser={isSettingUpNewUser} />
      ) : (
        <AuthenticationTimeoutWidget acknowledge={closeRecoveryScreen} />
      )}
    </div>
  );
});
