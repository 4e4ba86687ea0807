/*
 * Renders the card for the login to the game's website. NativeUserProvider decides what is shown:
 * without a login method the card contains the form, otherwise the details of the login with
 * resync and logout. Typed text, field errors and the running attempt are in the
 * NativeLoginWidgetState that the caller passes in, and the buttons call its methods. A successful
 * login or a logout changes the provider, and the observers then switch between the two views by
 * themselves.
 */
import "./native_login.css";
import { mdiGoogle } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { PasswordField } from "../../widgets/common/password_field.tsx";
import type { NativeLoginWidgetState } from "./native_login_widget_state.ts";

/**
 * The caller owns the state, so the typed text doesn't depend on LoginForm staying mounted when
 * the card switches its content.
 */
type LoginStateProps = { state: NativeLoginWidgetState };

/**
 * Has no entry for "none", so check for that before the lookup. A new login method needs a text
 * here.
 */
const loggedInTextsByMethod = {
  password: "Logged in with Zendra user/pass",
  google: "Logged in with Google",
  apple: "Logged in with Apple",
};

/** Manages the user's login to the game's website, which keeps the browser logged in. */
export const NativeLoginWidget = observer(({ state }: LoginStateProps) => {
  // "none" means that the player has no login; it selects the orange title, the explanation and
  // the form.
  const { playerLastLoginMethod: loginMethod } = the("NativeUserProvider");
  const { isExpanded } = state;
  // The header shows the explanation when there is no login or the card is expanded, and otherwise
  // the login method with a possible warning. When the card is expanded, LoggedInDetails shows
  // that warning instead, so it doesn't appear twice.
  return (
    <ExpandableCard
      accessibleName="Zendra authentication"
      isOpen={isExpanded}
      onToggle={state.toggleExpanded}
      className="k-login"
      header={
        <div className="k-grow">
          <h2 className={loginMethod === "none" ? "k-orange" : "k-green"}>ZENDRA AUTHENTICATION</h2>
          {loginMethod === "none" || isExpanded ? (
            <div className="k-t12 k-quiet">
              <p>
                By using this feature, Zendra Kuvo will process your login directly with Zendra by using its native
                authorization system, ensure you remain logged in at all times.
              </p>
              <p>This has been audited and approved by Zendra developers.</p>
            </div>
          ) : (
            <>
              <b className="k-green">{loggedInTextsByMethod[loginMethod]}</b>
              <RejectedLoginWarning />
            </>
          )}
        </div>
      }
    >
      {loginMethod === "none" ? <LoginForm state={state} /> : <LoggedInDetails state={state} />}
    </ExpandableCard>
  );
});

/**
 * Serves both views: in the form it starts a Google login, and in the details of a Google login it
 * is a highlighted, disabled sign of the active provider.
 */
const GoogleButton = observer(({ state }: LoginStateProps) => {
  const { hasStoredLogin } = the("NativeUserProvider");
  // Disabled during any running login, not just its own, because both methods share one attempt at
  // a time. The spinner appears for Google alone.
  return (
    <Button
      variant="outlined"
      className={hasStoredLogin ? "k-login-on" : ""}
      startIcon={<Icon path={mdiGoogle} />}
      loading={state.runningLoginMethod === "google"}
      loadingPosition="start"
      disabled={hasStoredLogin || state.runningLoginMethod !== null}
      onClick={() => unawaited(state.logInWithGoogle(), "login")}
    >
      Sign in with Google
    </Button>
  );
});

/**
 * The fields are controlled by the state, so clearing them after a login and showing errors needs
 * no code here. The login providers appear only when the app uses the local game.
 */
const LoginForm = observer(({ state }: LoginStateProps) => {
  const { email, password, emailError, passwordError, runningLoginMethod } = state;
  return (
    <>
      {platform().config.usesLocalGame && (
        <>
          <h3>LOGIN PROVIDERS</h3>
          <GoogleButton state={state} />
        </>
      )}
      <h3>ZENDRA USER/PASS</h3>
      <p className="k-t12 k-quiet">
        <TextWithMoreButton text="You can optionally enter your ZENDRA user/pass combination. Even if you registered with another provider, Zendra always sends an email with this details. If you can't find it, you can use the password recovery function in Zendra" />
      </p>
      <form
        noValidate
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page. Its
          // built-in checks are turned off with noValidate, so logIn does the checking and its
          // messages appear below the fields.
          event.preventDefault();
          // logIn reports its failures to the user with toasts and field errors, so the handler
          // doesn't wait for it.
          unawaited(state.logIn(), "login");
        }}
      >
        <TextField
          label="Email"
          type="email"
          value={email}
          error={emailError !== ""}
          helperText={emailError}
          onChange={(event) => state.setEmail(event.target.value)}
          slotProps={{ htmlInput: { autoComplete: "email", "data-unsaved": email !== "" } }}
        />
        <PasswordField
          label="Password"
          value={password}
          error={passwordError}
          onChange={state.setPassword}
          inputAttributes={{ autoComplete: "current-password", "data-unsaved": password !== "" }}
        />
        <Button
          type="submit"
          variant="contained"
          loading={runningLoginMethod === "password"}
          disabled={runningLoginMethod !== null}
        >
          LOGIN
        </Button>
      </form>
      <PasswordNotes />
      <AutomaticLoginSwitch />
    </>
  );
});

/**
 * Shown for any method but "none". The Google button and the password heading depend on the
 * method, and the notes about changing the password appear for a password login only.
 */
const LoggedInDetails = observer(({ state }: LoginStateProps) => {
  const { playerEmail, playerLastLoginMethod: loginMethod } = the("NativeUserProvider");
  // The resync handler is passed without a wrapper, which works because the state binds its
  // methods. Resync keeps the login and just makes the next page log in again, while logout erases
  // it, after which the card returns to the form.
  return (
    <>
      {loginMethod === "google" && <GoogleButton state={state} />}
      {loginMethod === "password" && <h3>ZENDRA USER/PASS</h3>}
      <div className="k-login-who">
        <b className="k-green">Logged in as {playerEmail}</b>
        <RejectedLoginWarning />
      </div>
      <div className="k-line">
        <Button variant="outlined" onClick={state.repeatLoginOnNextPage}>
          RESYNC
        </Button>
        <Button variant="outlined" onClick={() => unawaited(state.logOut(), "logout")}>
          LOGOUT
        </Button>
      </div>
      <p className="k-t11 k-quiet">
        <i>
          Note: use 'resync' to force a new login request upon next webview launch (in case of an unexpected logout from
          the website, either manually triggered or not)
        </i>
      </p>
      {loginMethod === "password" && <PasswordNotes />}
      <AutomaticLoginSwitch />
    </>
  );
});

/**
 * Gives false when the last login wasn't refused, which React renders as nothing. Being an
 * observer of its own, it follows the provider in both places where it is used, without a prop.
 */
const RejectedLoginWarning = observer(
  () =>
    the("NativeUserProvider").wasLastLoginRefused && (
      <p className="k-orange">Zendra's website has refused this login: log out here, then log in again.</p>
    ),
);

/**
 * Used in the form and in the details of a password login, so a change of the text shows in both.
 */
const PasswordNotes = () => (
  <div className="k-t12">
    <p>
      If you change your Zendra password at some stage in game, please remember to reset it here before trying to open a
      new browser window.
    </p>
    <p>
      <b>IMPORTANT: under no circumstance will Zendra Kuvo store your user/pass combination.</b>
    </p>
    <hr />
  </div>
);

/**
 * Offered with and without a login, since it is a setting of NativeAuthProvider and not part of
 * the current login.
 */
const AutomaticLoginSwitch = observer(() => {
  const authProvider = the("NativeAuthProvider");
  return (
    <div>
      <SwitchRow
        label="Automatic login attempts"
        help="Allows Zendra Kuvo to perform automatic login attempts in the browser whenever a logout condition is detected. Be aware that you might have to deactivate this option temporarily if login attempts fail due to a server error, password change, etc., to avoid any IP block from Zendra."
        value={authProvider.tryAutomaticLogins}
        onChange={(on) => {
          // Written straight to the provider, which is also where the switch reads its value; the
          // card's state keeps no copy.
          authProvider.tryAutomaticLogins = on;
        }}
      />
    </div>
  );
});
