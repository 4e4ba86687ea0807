/*
 * Walks the user through three steps: paste a key, check or register it, and save it. The steps
 * share one page state, which holds the typed key and the progress, and they hold no copy of their
 * own. What appears depends on that state: a valid format opens the check, its answer leads to the
 * registration form or to a success message, and a registered key reveals the saving step. While
 * collapsed, just a banner about the stored key is drawn.
 */
import {
  mdiAccountPlusOutline,
  mdiAlertCircleOutline,
  mdiAlertOutline,
  mdiCheckCircle,
  mdiCheckCircleOutline,
  mdiChevronDown,
  mdiChevronUp,
  mdiClose,
  mdiContentSaveOutline,
  mdiKeyOutline,
  mdiMagnify,
  mdiOpenInNew,
} from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { type CSSProperties, type ReactNode, useId } from "react";
import { getGameUrl } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import type { FFScouterInfoPageState } from "./ffscouter_info_page_state.ts";
import { getFFScouterHomeUrlOrEmpty, openUrlInDialog } from "./open_site.ts";

/** Page of the game that offers a new API key with exactly the permissions that FFScouter needs. */
const newApiKeyPagePath =
  "preferences.php#tab=api?step=addNewKey&title=FFScouterv3.2" +
  "&user=hof,faction,basic,profile,cooldowns,refills,attacks,battlestats,personalstats" +
  "&faction=members,rankedwarreport,warfare,wars,rankedwars&zendra=rankedwarreport,rankedwars";

/**
 * The property names are the values of storedFFScouterKeyKind. The lookup has no fallback, so a
 * new kind needs an entry here. An empty tone gives a quiet icon and leaves the text uncoloured,
 * while "green" turns into the class k-green on both.
 */
const bannersByStoredKeyKind = {
  "same as the main key": {
    icon: mdiAlertCircleOutline,
    tone: "red",
    text: "Your FFScouter key is the same as your main Zendra Kuvo key. We recommend creating a separate dedicated key for privacy.",
  },
  dedicated: {
    icon: mdiCheckCircle,
    tone: "green",
    text: "You have a dedicated FFScouter key configured. Expand to verify registration or change your key.",
  },
  none: { icon: mdiKeyOutline, tone: "", text: "Set up your FFScouter API key to get started." },
};

/** Guides the user through creating, registering and saving an API key for FFScouter. */
export const KeySetup = observer(({ state }: { state: FFScouterInfoPageState }) => {
  // The kind describes the key that is already stored, not the text being typed in the first step,
  // so the banner and the steps can speak of different keys.
  const { isKeySetupExpanded: isExpanded, storedFFScouterKeyKind } = state;
  const { icon, tone, text } = bannersByStoredKeyKind[storedFFScouterKeyKind];
  // The toggle method is handed over without a wrapper, so it has to work when called without its
  // object. Collapsing removes the steps from the page, but the typed key survives because it
  // lives in the state.
  return (
    <div className="k-setup">
      <button type="button" className="k-tap" aria-expanded={isExpanded} onClick={state.toggleKeySetup}>
        <Icon path={icon} size="l" className={`k-${tone || "quiet"}`} />
        <span className={`k-grow ${tone && `k-${tone}`}`}>{text}</span>
        <Icon path={isExpanded ? mdiChevronUp : mdiChevronDown} className="k-quiet" />
      </button>
      {isExpanded && (
        <ol>
          <CreateKeyStep state={state} />
          <RegisterKeyStep state={state} />
          <SaveKeyStep state={state} />
        </ol>
      )}
    </div>
  );
});

/**
 * The number is passed in by each step, not counted, so inserting a step means renumbering those
 * after it.
 */
function SetupStep({ number, title, children }: { number: number; title: string; children: ReactNode }) {
  return (
    <li>
      <h3>
        <i>{number}</i>
        {title}
      </h3>
      {children}
    </li>
  );
}

function StatusMessage({ tone, icon, children }: { tone: "green" | "orange"; icon: string; children: ReactNode }) {
  // The tone reaches the stylesheet as a custom property: "orange" sets --t to var(--orange). The
  // cast is needed because CSSProperties does not know custom properties. A new tone needs a CSS
  // variable of the same name.
  return (
    <p className="k-said" style={{ "--t": `var(--${tone})` } as CSSProperties}>
      <Icon path={icon} />
      <span>{children}</span>
    </p>
  );
}

/** Scrolls a new error message into view: it appears below the tapped button, possibly off the screen. */
const scrollToMessage = (line: HTMLElement | null) => line?.scrollIntoView({ behavior: "smooth", block: "nearest" });

/**
 * An empty text renders nothing. The scroll function is defined outside the component, so React
 * sees the same ref on each render and calls it when the paragraph appears, and with null when it
 * goes. An inline function would scroll again on every render. If one error directly replaces
 * another, the paragraph stays and there is no new scroll.
 */
const ErrorText = ({ text }: { text: string }) =>
  text && (
    <p ref={scrollToMessage} className="k-red" role="alert">
      {text}
    </p>
  );

const CreateKeyStep = observer(({ state }: { state: FFScouterInfoPageState }) => {
  const { keyInTextField, isSameAsMainKey, isKeyFormatValid, keySetupProgress } = state;
  // The field hides its text when it equals the main key, so that key isn't readable on the
  // screen, while a dedicated key stays visible for checking. Using the main key brings a warning
  // but blocks nothing. The green praise disappears once the check has answered, since the second
  // step then shows the outcome.
  return (
    <SetupStep number={1} title="Create a dedicated API key">
      <p>
        We strongly recommend creating a dedicated API key for FFScouter instead of using your main Zendra Kuvo key.
      </p>
      <Button
        variant="outlined"
        startIcon={<Icon path={mdiOpenInNew} />}
        onClick={() => openUrlInDialog("Create API Key", getGameUrl(newApiKeyPagePath))}
      >
        Create FFScouter Key on Zendra
      </Button>
      <p className="k-quiet">Once created, copy the new key and paste it below:</p>
      <TextField
        value={keyInTextField}
        type={isSameAsMainKey ? "password" : "text"}
        placeholder="Paste your FFScouter API key here"
        onChange={(event) => state.setKeyInTextField(event.target.value)}
        slotProps={{
          htmlInput: {
            "aria-label": "FFScouter API key",
            "data-unsaved": state.isKeyUnsaved,
            autoComplete: "off",
            ...noAutoCorrectProps,
            style: { fontFamily: "monospace" },
          },
          input: {
            endAdornment: keyInTextField && (
              <IconButton icon={mdiClose} label="Clear" onTap={() => state.setKeyInTextField("")} />
            ),
          },
        }}
      />
      {isSameAsMainKey && (
        <StatusMessage tone="orange" icon={mdiAlertOutline}>
          This is the same API key used by Zendra Kuvo. We recommend creating a separate key for FFScouter to keep your
          main key private. You can still proceed, but consider using a dedicated key.
        </StatusMessage>
      )}
      {isKeyFormatValid && !isSameAsMainKey && keySetupProgress.isRegistered === null && (
        <StatusMessage tone="green" icon={mdiCheckCircleOutline}>
          Great! You're using a dedicated key.
        </StatusMessage>
      )}
    </SetupStep>
  );
});

const RegisterKeyStep = observer(({ state }: { state: FFScouterInfoPageState }) => {
  // Here isRegistered has three values: null before an answer, then true or false.
  const { keyInTextField, isKeyFormatValid, keySetupProgress } = state;
  // Null offers the check, false shows the registration form and true the success message. The
  // explicit comparison with false matters, because null is falsy too and would open the form
  // before any check. The true and false cases don't look at the format, so they rely on
  // isRegistered belonging to the text now in the field. An empty field gets no format error,
  // which spares a user who hasn't typed yet.
  return (
    <SetupStep number={2} title="Check & register your key">
      {keyInTextField !== "" && !isKeyFormatValid && (
        <p className="k-red">Key must be exactly 16 alphanumeric characters.</p>
      )}
      {isKeyFormatValid && keySetupProgress.isRegistered === null && (
        <>
          <p>Check if your key is already registered with FFScouter, or register it now.</p>
          <Button
            variant="outlined"
            loading={keySetupProgress.isChecking}
            startIcon={<Icon path={mdiMagnify} />}
            onClick={() => unawaited(state.checkAndSaveKey(), "check key")}
          >
            Check if key is registered
          </Button>
          <ErrorText text={keySetupProgress.checkError} />
        </>
      )}
      {keySetupProgress.isRegistered && (
        <StatusMessage tone="green" icon={mdiCheckCircle}>
          <b>
            {keySetupProgress.wasJustRegistered
              ? "Key registered successfully with FFScouter!"
              : "This key is already registered with FFScouter. You're all set!"}
          </b>
        </StatusMessage>
      )}
      {keySetupProgress.isRegistered === false && <RegistrationForm state={state} />}
    </SetupStep>
  );
});

const RegistrationForm = observer(({ state }: { state: FFScouterInfoPageState }) => {
  const { keySetupProgress } = state;
  // Ties the label to the checkbox, with an ID that stays unique if two forms are on the page at
  // once.
  const id = useId();
  // The policy link stands outside the label, so a tap on it opens the policy without ticking the
  // box. Registering stays disabled until the user agrees, and a loading button can't be pressed,
  // which prevents a second request from it.
  return (
    <>
      <StatusMessage tone="orange" icon={mdiAlertOutline}>
        This key is not yet registered with FFScouter.
      </StatusMessage>
      <div className="k-line">
        <Checkbox
          id={id}
          checked={keySetupProgress.hasAgreedToPolicy}
          onChange={(_, agreed) => state.setAgreedToPolicy(agreed)}
          sx={{ m: -1 }}
        />
        <span>
          <label htmlFor={id}>I have read and agree to the </label>
          <FFScouterLink title="FFScouter Policy">FFScouter Data Policy and Terms</FFScouterLink>
        </span>
      </div>
      <Button
        variant="outlined"
        disabled={!keySetupProgress.hasAgreedToPolicy}
        loading={keySetupProgress.isRegistering}
        startIcon={<Icon path={mdiAccountPlusOutline} />}
        onClick={() => unawaited(state.registerAndSaveKey(), "register key")}
      >
        Register Key with FFScouter
      </Button>
      <ErrorText text={keySetupProgress.registerError} />
    </>
  );
});

const SaveKeyStep = observer(({ state }: { state: FFScouterInfoPageState }) => {
  const { isSameAsMainKey, isKeyFormatValid, keySetupProgress } = state;
  // Both null and false stop here, so a key has to be confirmed as registered before it can be
  // saved.
  if (!isKeyFormatValid || !keySetupProgress.isRegistered) return null;
  // The order of the cases matters: the main key is tested first, so it gets a hint and no save
  // button, whatever the saved flag says. The save method is passed without a wrapper and must
  // work without its object.
  return (
    <SetupStep number={3} title="Save key in Zendra Kuvo">
      {isSameAsMainKey ? (
        <p className="k-quiet">
          You're using your main Zendra Kuvo key. You can configure an alternative key later in Settings &gt;
          Alternative API Keys.
        </p>
      ) : keySetupProgress.isSavedAsAlternative ? (
        <StatusMessage tone="green" icon={mdiCheckCircle}>
          Saved! FFScouter will use this dedicated key instead of your main Zendra Kuvo key.
        </StatusMessage>
      ) : (
        <>
          <p>Save this key as your FFScouter alternative key so Zendra Kuvo uses it instead of your main API key.</p>
          <Button
            variant="outlined"
            startIcon={<Icon path={mdiContentSaveOutline} />}
            onClick={state.saveAsAlternativeKey}
          >
            Save as FFScouter Alternative Key
          </Button>
        </>
      )}
    </SetupStep>
  );
});

/** Link to the FFScouter website. */
export function FFScouterLink({ title, children }: { title: string; children: ReactNode }) {
  // A button instead of a link, because the site opens in a dialog and the page below stays in
  // place. The address is looked up at the tap, not while rendering.
  return (
    <button
      type="button"
      className="k-tap k-hit k-blue"
      style={{ textDecoration: "underline" }}
      onClick={() => openUrlInDialog(title, getFFScouterHomeUrlOrEmpty())}
    >
      {children}
    </button>
  );
}
