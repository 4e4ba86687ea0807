/*
 * Draws the part of the settings page where the user enters, loads, copies or removes the API key.
 * It shows the loaded player while the state holds a profile and the UserController calls its key
 * valid, and the key form otherwise. Both views work on the same SettingsPageState, so the text of
 * the key field, the running load and its errors live there and not in the components. Taps and
 * the form's submit call methods of that state through unawaited, and the observers draw the
 * result when those values change.
 */
import { mdiAccount, mdiChevronDown, mdiDeleteOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField, { type TextFieldProps } from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import type { SettingsPageState } from "./settings_page_state.ts";
import "./first_start.css";

/** Shows the API key form, or the loaded player. Most features need the user's API key. */
export const ApiKeySectionWidget = observer(({ state }: { state: SettingsPageState }) => (
  <>
    <section className="k-start">
      {state.profile && the("UserController").isApiKeyValid ? (
        <LoadedUserDetails state={state} />
      ) : (
        <ApiKeyForm state={state} />
      )}
    </section>
    <hr />
  </>
));

/**
 * API key form. Highlights only one button at a time: "Use the local game's key", or "Load" once a key is typed. The
 * layout stays the same, so that no button moves under a finger.
 */
const ApiKeyForm = observer(({ state }: { state: SettingsPageState }) => {
  const { isUserRequestedLoadRunning, keyInTextField, emptyKeyError, loadError } = state;
  const { usesLocalGame, localGameApiKey, gameApi, hasCloud } = platform().config;
  // Trims for this test alone, so the field keeps its text as typed. A field with nothing but
  // spaces counts as empty: "Load" stays disabled, and the local game's button, if there is one,
  // stays the highlighted one.
  const hasTypedKey = keyInTextField.trim() !== "";
  // A valid key can be stored while this form is visible, because the section above also needs a
  // profile to show the player. In that case the red "NO USER LOADED" line is left out, and the
  // error notice can tell the user that the stored key is kept.
  const { isApiKeyValid: hasStoredKey, apiKey, isApiKeyRejected } = the("UserController");
  // Gives the main button the filled style and puts "Loading..." on that button alone. With "abc"
  // in the field, hasTypedKey is true: "Load" is filled and changes its text during a load, while
  // the local game's button stays outlined and keeps its label.
  const getButtonProps = (isMainButton: boolean, text: string) => ({
    variant: isMainButton ? ("contained" as const) : ("outlined" as const),
    children: isMainButton && isUserRequestedLoadRunning ? "Loading..." : text,
  });
  // Shows one notice at a time: an error of the last load goes before a rejected key, and the
  // general text about the key comes last. Within the error, the field is compared with the stored
  // key. If they are equal, the user just reads that the key is kept; if they differ, a button
  // offers to return to the stored one. Without a valid stored key, neither paragraph appears.
  return (
    <>
      {!hasStoredKey && <b className="k-red">NO USER LOADED</b>}
      {loadError ? (
        <div role="alert">
          <b className="k-red">ERROR LOADING USER</b>
          {hasStoredKey && keyInTextField === apiKey && (
            <p>Your key is kept: all of it is back as soon as the game takes it again.</p>
          )}
          {hasStoredKey && keyInTextField !== apiKey && (
            <p>
              The key that you used before is kept.{" "}
              <button
                type="button"
                className="k-tap k-hit k-blue"
                onClick={() => unawaited(state.returnToStoredKey, "API key")}
              >
                <b>Use it again</b>
              </button>
            </p>
          )}
          <p style={{ marginTop: 15 }}>Error: {loadError.reason}</p>
          {loadError.details && (
            <p className="k-t11" style={{ fontStyle: "italic", whiteSpace: "pre-line", overflowWrap: "anywhere" }}>
              {loadError.details}
            </p>
          )}
        </div>
      ) : isApiKeyRejected ? (
        <p role="alert">
          {usesLocalGame
            ? // The local game never deletes a key. An unknown one has come with a backup of another game.
              "Your API key belongs to another game. Connect the app to that game first, as described below. Then restore your backup again: each game keeps its own settings and lists."
            : "The game no longer accepts your API key: it may have been deleted there. Please enter a new one. Your lists and settings are kept."}
        </p>
      ) : (
        <p>
          <b>
            Zendra Kuvo needs your API Key to obtain your user's information. The key is kept on your own computer; only
            the game{hasCloud && ", the server of your alerts"} and the outside services that you use get it.
          </b>
        </p>
      )}
      {usesLocalGame && (
        <>
          <Button
            {...getButtonProps(!hasTypedKey, "Use the local game's key")}
            disabled={isUserRequestedLoadRunning}
            onClick={() => unawaited(state.getApiDetails(localGameApiKey, true), "API key")}
          />
          <p className="k-t12 k-quiet">
            Connected to the local game, which runs on your computer. To play the real one, name its addresses in the
            configuration file; the README says how.
          </p>
          <hr />
        </>
      )}
      <form
        onSubmit={(event) => {
          // Without this call the browser would submit the form itself and load the page again,
          // which would discard the state of the running app. The handler also runs when the user
          // presses Enter in the field. A disabled submit button blocks that path too, so Enter
          // does nothing while the field is blank or a load is running.
          event.preventDefault();
          unawaited(state.signInWithTypedKey(), "API key");
        }}
      >
        <ApiKeyField
          type={state.isKeyHidden ? "password" : "text"}
          value={keyInTextField}
          // Lets the page reload after a restart that the error message has asked for.
          isUnsaved={keyInTextField !== state.lastStoredApiKey && !loadError?.needsRestart}
          error={emptyKeyError !== ""}
          helperText={emptyKeyError}
          onChange={(event) => state.setKeyInTextField(event.target.value)}
          // Lets a pasted key replace the hidden one. A key that the user types stays when they return from elsewhere.
          onFocus={(event) => state.isKeyHidden && event.target.select()}
        />
        <Button
          type="submit"
          {...getButtonProps(hasTypedKey, "Load")}
          disabled={!hasTypedKey || isUserRequestedLoadRunning}
        />
      </form>
      {!usesLocalGame && <p className="k-t12 k-quiet">Connected to {new URL(gameApi).host}</p>}
      <ApiKeyHelp />
      <TermsOfUseTable />
    </>
  );
});

/**
 * Serves both the form and the card of the loaded player. The caller's props are spread first, so
 * fullWidth, placeholder and slotProps below win over props of the same name; a caller that needs
 * its own slotProps would have to merge them here. isUnsaved is taken out of the props because
 * TextField doesn't know it, and reaches the input element as data-unsaved. maxLength limits what
 * the user types or pastes to 30 characters, but not a value that code sets.
 */
const ApiKeyField = ({ isUnsaved = false, ...props }: TextFieldProps & { isUnsaved?: boolean }) => (
  <TextField
    {...props}
    fullWidth
    placeholder="Please insert your Zendra API Key"
    slotProps={{
      htmlInput: {
        "aria-label": "API key",
        "data-unsaved": isUnsaved,
        maxLength: 30,
        autoComplete: "off",
        ...noAutoCorrectProps,
      },
    }}
  />
);

/**
 * Shows the player in a card that opens to the masked key and its actions, with the "Profile"
 * button below the card. "Reload" calls the same method as the form's submit. The key field is
 * disabled here, so the user can't change the key in this view and has to remove it to get the
 * form back.
 */
const LoadedUserDetails = observer(({ state }: { state: SettingsPageState }) => {
  const { profile, newestStatusAndLife, arePlayerDetailsOpen, isUserRequestedLoadRunning } = state;
  // The parent checks the profile too, but that check doesn't narrow the type of this new read,
  // and an observer can render on its own when the profile changes. Returning null keeps the reads
  // below from failing after the profile is gone.
  if (!profile) return null;
  // Used as the heading and as the card's accessible name. A player named Ann with the ID 12 gives
  // "Ann [12]".
  const name = `${profile.name} [${profile.playerId}]`;
  // Status and life come from a different value than the profile and may be absent while the
  // profile is present. Life then stays blank, and HtmlParser.fix gets an empty string instead of
  // undefined.
  return (
    <>
      <ExpandableCard
        accessibleName={name}
        isOpen={arePlayerDetailsOpen}
        onToggle={state.togglePlayerDetails}
        className="k-start-user"
        header={
          <div className="k-grow">
            <b className="k-green">ZENDRA API USER LOADED</b>
            <h2>{name}</h2>
          </div>
        }
      >
        <ApiKeyField disabled type="password" value={state.keyInTextField} />
        <div className="k-line">
          <Button variant="outlined" onClick={() => unawaited(state.copyApiKey(), "copy key")}>
            Copy
          </Button>
          <Button
            variant="outlined"
            disabled={isUserRequestedLoadRunning}
            onClick={() => unawaited(state.signInWithTypedKey(), "API key")}
          >
            Reload
          </Button>
          <IconButton
            icon={mdiDeleteOutline}
            label="Remove the key"
            className="k-red"
            onTap={() => unawaited(state.removeApiKey(), "remove key")}
          />
        </div>
        <p>
          Gender: {profile.gender}
          <br />
          Level: {profile.level}
          <br />
          Life: {newestStatusAndLife?.life?.current}
          <br />
          Status: {HtmlParser.fix(newestStatusAndLife?.status?.description ?? "")}
          <br />
          Last action: {profile.lastAction?.relative}
          <br />
          Rank: {profile.rank}
        </p>
      </ExpandableCard>
      <Button
        variant="contained"
        startIcon={<Icon path={mdiAccount} />}
        onClick={() => the("DrawerPageState").openSection("profile")}
      >
        Profile
      </Button>
    </>
  );
});

/**
 * Pairs of category and description, shown in this order. The category also serves as the React
 * key of its row, so no two rows may share one. The texts tell users how their key is stored and
 * shared, so a change to that behavior needs a change here as well.
 */
const termsOfUseTableRows = [
  [
    "Data Storage",
    "Persistent, on your own computer - until you remove the key from the app. This also applies to the server of your alerts",
  ],
  ["Data Sharing", "Only with the outside services that you use in the app"],
  ["Purpose of Use", "To provide application features and display your Zendra data within the app"],
  [
    "Key Storage & Sharing",
    "Stored on your own computer, where only your account can read it, and on the server of your alerts, if you have one. Used for automated requests to the Zendra API, and to the outside services that you use, on your behalf",
  ],
  ["Key Access Level", "Limited Access"],
];

/**
 * A tap opens the game's page for API keys, and a long press opens the same address with "long" as
 * the second argument. The long-press handlers are spread after onClick, so an onClick among them
 * would replace the one written here; keep that order in mind when changing either.
 */
function ApiKeyHelp() {
  const keysPage = getGameUrl("preferences.php#tab=api");
  const longPressHandlers = useLongPress(() => openLink(keysPage, "long"));
  return (
    <div className="k-start-help">
      <p>
        You can get your API key in the Zendra website by tapping your profile picture (upper right corner) and going to
        Settings, API Keys. Zendra Kuvo only needs a Limited Access key.
      </p>
      <p>
        <button type="button" className="k-tap k-hit k-blue" onClick={() => openLink(keysPage)} {...longPressHandlers}>
          <b>Tap here</b>
        </button>{" "}
        to be redirected
      </p>
      <p className="k-quiet">
        In any case, please make sure to follow Zendra's staff recommendations on how to protect your key from any
        malicious use.
      </p>
      <p className="k-quiet">You can always remove it from the app or reset it in your Zendra preferences page.</p>
    </div>
  );
}

/**
 * Relies on the browser's own details element, which opens and closes without any React state. It
 * starts closed, because no open attribute is set.
 */
function TermsOfUseTable() {
  return (
    <details className="k-card k-terms">
      <summary>
        See how we comply with Zendra's Terms of Service
        <Icon path={mdiChevronDown} className="k-quiet" />
      </summary>
      <table className="k-table">
        <thead>
          <tr>
            <th>Category</th>
            <th>Description</th>
          </tr>
        </thead>
        <tbody>
          {termsOfUseTableRows.map(([termCategory, description]) => (
            <tr key={termCategory}>
              <th scope="row">{termCategory}</th>
              <td>{description}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <p className="k-t12">
        Note: if you are curious about Zendra Kuvo's own privacy policy, you can access it in the About section of the
        app
      </p>
    </details>
  );
}
