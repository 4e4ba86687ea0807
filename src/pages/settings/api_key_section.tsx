import { mdiChevronDown, mdiChevronUp, mdiDeleteOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { platform } from "../../platform/platform.ts";
import { gameUrl, openLink } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { Loading } from "../../widgets/common/states.tsx";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import type { SettingsPageState } from "./settings_page_state.ts";

/** Entering the player's key: nearly every feature waits for it. */
export const ApiKeySectionWidget = observer(({ state }: { state: SettingsPageState }) => {
  const { loading, profile, cardOpen } = state;
  if (loading) return <Loading />;
  const name = profile && `${profile.name} [${profile.playerId}]`;
  return (
    <section className="k-card" style={{ marginBottom: 20 }}>
      <div className="k-row" style={{ padding: "8px 0 8px 12px", minHeight: 56 }}>
        <div className="k-grow">
          {profile ? (
            <>
              <b className="k-green">ZENDRA API USER LOADED</b>
              <br />
              <b>{name}</b>
            </>
          ) : (
            <>
              <b className="k-red">NO USER LOADED</b>
              {!cardOpen && (
                <>
                  <br />
                  <i>(expand for details)</i>
                </>
              )}
            </>
          )}
        </div>
        <IconButton
          path={cardOpen ? mdiChevronUp : mdiChevronDown}
          label={cardOpen ? "Fold" : "Show details"}
          onTap={state.toggleCard}
        />
      </div>
      {cardOpen && (
        <div className="k-body">
          <KeyForm state={state} />
          {profile ? <LoadedUser state={state} /> : <Explanation state={state} />}
        </div>
      )}
    </section>
  );
});

const KeyForm = observer(({ state }: { state: SettingsPageState }) => {
  const { profile, keyText, keyProblem } = state;
  const { localGame, localKey, gameApi } = platform().config;
  const canLoad = keyText.trim() !== "";
  const load = () => unawaited(state.loadTypedKey(), "API key");
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        if (!profile) load();
      }}
    >
      <TextField
        fullWidth
        disabled={profile !== null}
        type={profile ? "password" : "text"}
        value={keyText}
        placeholder="Please insert your Zendra API Key"
        error={keyProblem !== ""}
        helperText={keyProblem}
        onChange={(event) => state.setKeyText(event.target.value)}
        slotProps={{ htmlInput: { "aria-label": "API key", maxLength: 30, autoComplete: "off", spellCheck: false } }}
        sx={{ display: "flex", maxWidth: 300, mx: "auto", "& fieldset": { borderColor: "#FFC107 !important" } }}
      />
      <div className="k-line" style={{ justifyContent: "center", margin: "10px 0", flexWrap: "wrap" }}>
        {profile ? (
          <>
            <Button variant="contained" onClick={() => unawaited(state.copyKey(), "copy key")}>
              Copy
            </Button>
            <Button variant="contained" disabled={!canLoad} onClick={load}>
              Reload
            </Button>
            <IconButton
              path={mdiDeleteOutline}
              label="Remove the key"
              className="k-red"
              onTap={() => unawaited(state.removeKey(), "remove key")}
            />
          </>
        ) : (
          <>
            <Button variant="contained" type="submit" disabled={!canLoad}>
              Load
            </Button>
            {localGame && (
              <Button
                onClick={() => {
                  state.setKeyText(localKey);
                  load();
                }}
              >
                Use the local game's key
              </Button>
            )}
          </>
        )}
      </div>
      <p className="k-t12 k-quiet" style={{ textAlign: "center", marginBottom: 10 }}>
        {localGame
          ? "Connected to the local game, which runs on your computer. To play the real one, name its addresses in the configuration file; the README says how."
          : `Connected to ${new URL(gameApi).host}`}
      </p>
    </form>
  );
});

const LoadedUser = observer(({ state }: { state: SettingsPageState }) => {
  const { profile } = state;
  if (!profile) return null;
  return (
    <p>
      <b>
        {profile.name} [{profile.playerId}]
      </b>
      <br />
      Gender: {profile.gender}
      <br />
      Level: {profile.level}
      <br />
      Life: {profile.life?.current}
      <br />
      Status: {profile.status?.description}
      <br />
      Last action: {profile.lastAction?.relative}
      <br />
      Rank: {profile.rank}
    </p>
  );
});

const terms = [
  ["Data Storage", "Persistent, on your own computer - until you remove the key from the app"],
  ["Data Sharing", "Only with the outside services that you use in the app"],
  ["Purpose of Use", "To provide application features and display your Zendra data within the app"],
  [
    "Key Storage & Sharing",
    "Stored on your own computer, where only your account can read it. Used for automated requests to the Zendra API, and to the outside services that you use, on your behalf",
  ],
  ["Key Access Level", "Limited Access"],
];

const Explanation = observer(({ state }: { state: SettingsPageState }) => {
  const { error } = state;
  const [termsOpen, setTermsOpen] = useState(false);
  const keysPage = gameUrl("preferences.php#tab=api");
  const hold = useLongPress(() => openLink(keysPage, "long"));
  if (error) {
    return (
      <div role="alert" style={{ textAlign: "center" }}>
        <p>
          <b className="k-red">ERROR LOADING USER</b>
        </p>
        <p style={{ marginTop: 15 }}>Error: {error.reason}</p>
        {error.details && (
          <p className="k-t11" style={{ fontStyle: "italic", whiteSpace: "pre-line", overflowWrap: "anywhere" }}>
            {error.details}
          </p>
        )}
      </div>
    );
  }
  return (
    <>
      <p>
        <b>
          Zendra Kuvo needs your API Key to obtain your user's information. The key stays on your own computer; only the
          game and the outside services that you use get it.
        </b>
      </p>
      <div className="k-card" style={{ margin: "10px 0", padding: "0 0 0 12px" }}>
        <div className="k-row">
          <b className="k-grow">See how we comply with Zendra's Terms of Service</b>
          <IconButton
            path={termsOpen ? mdiChevronUp : mdiChevronDown}
            label={termsOpen ? "Fold the terms" : "Show the terms"}
            onTap={() => setTermsOpen(!termsOpen)}
          />
        </div>
        {termsOpen ? (
          <div style={{ paddingRight: 12, paddingBottom: 12 }}>
            <table className="k-table">
              <thead>
                <tr>
                  <th>Category</th>
                  <th>Description</th>
                </tr>
              </thead>
              <tbody>
                {terms.map(([category, description]) => (
                  <tr key={category}>
                    <th scope="row">{category}</th>
                    <td>{description}</td>
                  </tr>
                ))}
              </tbody>
            </table>
            <p className="k-t12">
              Note: if you are curious about Zendra Kuvo's own privacy policy, you can access it in the About section of
              the app
            </p>
          </div>
        ) : (
          <p style={{ paddingBottom: 8, paddingRight: 12 }}>
            Expand the section below to see how Zendra Kuvo complies with these guidelines.
          </p>
        )}
      </div>
      <p>
        You can get your API key in the Zendra website by tapping your profile picture (upper right corner) and going to
        Settings, API Keys. Zendra Kuvo only needs a Limited Access key.
      </p>
      <p style={{ margin: "10px 0" }}>
        <button type="button" className="k-tap k-hit k-blue" onClick={() => openLink(keysPage)} {...hold}>
          <b>Tap here</b>
        </button>{" "}
        to be redirected
      </p>
      <p>
        In any case, please make sure to follow Zendra's staff recommendations on how to protect your key from any
        malicious use.
      </p>
      <p style={{ marginTop: 10 }}>
        You can always remove it from the app or reset it in your Zendra preferences page.
      </p>
    </>
  );
});
