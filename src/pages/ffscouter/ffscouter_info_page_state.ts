import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import { forgetFFScouterKeyRefusal } from "../../providers/ffscouter/ffscouter_access.ts";
import { FFScouterComm, ffScouterErrorCodeByName } from "../../providers/ffscouter/ffscouter_comm.ts";
import { prefs } from "../../services/prefs.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Returns the initial status of the API key in the text field. Each edit of the field resets the status. */
const createInitialKeySetupProgress = () => ({
  isChecking: false,
  isRegistering: false,
  /** Whether "Accept & Enable" is waiting for the key check. */
  isEnabling: false,
  /** Whether FFScouter knows the key; null before the first check. */
  isRegistered: null as boolean | null,
  wasJustRegistered: false,
  isSavedAsAlternative: false,
  hasAgreedToPolicy: false,
  checkError: "",
  registerError: "",
});

const showKeyToast = (text: string, color: keyof typeof toastPalette) =>
  showToast({ text, subject: "FFScouter key", color: toastPalette[color], seconds: 4 });

export interface FFScouterInfoPageProps {
  /** Whether the page opens with the key setup expanded and scrolled into view. */
  openKeySetup?: boolean;
  /** Whether FFScouter has just refused the current key as unregistered. */
  isKeyUnregistered?: boolean;
}

/** State of the page where the user agrees to use FFScouter and sets up an API key for it. */
export class FFScouterInfoPageState {
  /** The API key in the text field, saved or not. */
  keyInTextField = "";
  isKeySetupExpanded: boolean;
  keySetupProgress = createInitialKeySetupProgress();
  private readonly _closePage: () => void;

  constructor({ openKeySetup = false, isKeyUnregistered = false, close }: FFScouterInfoPageProps & { close(): void }) {
    const user = the("UserController");
    if (user.alternativeFFScouterKeyEnabled) this.keyInTextField = user.enteredAlternativeKeys.alternativeFFScouterKey;
    if (isKeyUnregistered) {
      this.keyInTextField = user.alternativeFFScouterKey.trim();
      this.keySetupProgress.isRegistered = false;
    }
    this.isKeySetupExpanded = openKeySetup || this.storedFFScouterKeyKind !== "dedicated";
    this._closePage = close;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  get isKeyFormatValid() {
    return /^[a-zA-Z0-9]{16}$/.test(this.keyInTextField);
  }
  get isSameAsMainKey() {
    return this.keyInTextField !== "" && this.keyInTextField === the("UserController").apiKey.trim();
  }
  /** Whether the typed key is stored neither as the FFScouter key nor as the main key. */
  get isKeyUnsaved() {
    return (
      !this.isSameAsMainKey &&
      this.keyInTextField !== the("UserController").enteredAlternativeKeys.alternativeFFScouterKey
    );
  }
  /** What kind of FFScouter key is stored, regardless of the text field. */
  get storedFFScouterKeyKind(): "none" | "dedicated" | "same as the main key" {
    const {
      alternativeFFScouterKeyEnabled: isEnabled,
      enteredAlternativeKeys: enteredKeys,
      apiKey,
    } = the("UserController");
    if (!isEnabled || enteredKeys.alternativeFFScouterKey === "") return "none";
    return enteredKeys.alternativeFFScouterKey === apiKey.trim() ? "same as the main key" : "dedicated";
  }

  setKeyInTextField(text: string) {
    this.keyInTextField = text.trim().slice(0, 16);
    this.keySetupProgress = createInitialKeySetupProgress();
  }
  toggleKeySetup() {
    this.isKeySetupExpanded = !this.isKeySetupExpanded;
  }
  setAgreedToPolicy(agreed: boolean) {
    this.keySetupProgress.hasAgreedToPolicy = agreed;
  }
  /** Discards pending requests: a response for an outdated key status is ignored. */
  dispose() {
    this.keySetupProgress = createInitialKeySetupProgress();
  }

  /** Asks FFScouter whether the typed key is registered. If so, saves it as the FFScouter key. */
  async checkAndSaveKey() {
    const { keyInTextField: key, keySetupProgress } = this;
    this._setKeySetupProgressFields({ isChecking: true, checkError: "" });
    const result = await FFScouterComm.checkKey(key);
    if (keySetupProgress !== this.keySetupProgress) return;
    if (result.success) this._setKeySetupProgressFields({ isChecking: false, isRegistered: result.data.isRegistered });
    else this._setKeySetupProgressFields({ isChecking: false, checkError: result.errorMessage });
    if (keySetupProgress.isRegistered) this._saveRegisteredKey(key);
  }

  /** Registers the typed key with FFScouter, then saves it as the FFScouter key. */
  async registerAndSaveKey() {
    const { keyInTextField: key, keySetupProgress } = this;
    this._setKeySetupProgressFields({ isRegistering: true, registerError: "" });
    const result = await FFScouterComm.registerKey(key);
    if (keySetupProgress !== this.keySetupProgress) {
      // Allows requests with the registered key again, even though the user has edited the field or left the page.
      if (result.success) forgetFFScouterKeyRefusal();
      return;
    }
    this._setKeySetupProgressFields({ isRegistering: false });
    if (result.success || result.errorCode === ffScouterErrorCodeByName.alreadyRegistered) {
      this._setKeySetupProgressFields({ isRegistered: true, wasJustRegistered: result.success });
    } else {
      this._setKeySetupProgressFields({
        registerError: registrationErrorTexts[result.errorCode ?? 0] ?? result.errorMessage,
      });
      return;
    }
    this._saveRegisteredKey(key);
  }

  saveAsAlternativeKey() {
    this._saveAlternativeKey(this.keyInTextField);
  }

  /**
   * Stores the user's consent to FFScouter and closes the page. A new key in the field is checked first: if it isn't
   * registered, the page stays open and asks the user to register it.
   */
  async enableAndCloseUnlessKeyUnregistered() {
    const { keyInTextField: key, keySetupProgress } = this;
    if (this.isKeyFormatValid && !this.isSameAsMainKey && !keySetupProgress.isSavedAsAlternative) {
      this._setKeySetupProgressFields({ isEnabling: true });
      const result = await FFScouterComm.checkKey(key);
      if (keySetupProgress !== this.keySetupProgress) return;
      this._setKeySetupProgressFields({ isEnabling: false });
      if (!result.success) {
        showKeyToast(result.errorMessage, "red");
      } else {
        this._setKeySetupProgressFields({ isRegistered: result.data.isRegistered });
        if (!result.data.isRegistered) {
          this._expandKeySetup();
          showKeyToast(
            "Your FFScouter key isn't registered yet. Complete step 2 below to register it first.",
            "orange",
          );
          return;
        }
        this._saveRegisteredKey(key);
      }
    }
    the("SettingsProvider").ffScouterEnabledStatus = 1;
    this._closePage();
  }

  private _setKeySetupProgressFields(changes: Partial<ReturnType<typeof createInitialKeySetupProgress>>) {
    Object.assign(this.keySetupProgress, changes);
  }
  private _expandKeySetup() {
    this.isKeySetupExpanded = true;
  }

  /**
   * Saves a registered key as the FFScouter key. The main key isn't saved: it is used anyway when there is no other
   * key.
   */
  private _saveRegisteredKey(key: string) {
    forgetFFScouterKeyRefusal();
    if (this.isSameAsMainKey) return;
    this._saveAlternativeKey(key);
    showKeyToast("FFScouter key saved. Zendra Kuvo will use it instead of your main key.", "green");
  }

  private _saveAlternativeKey(key: string) {
    const user = the("UserController");
    user.alternativeFFScouterKeyEnabled = true;
    user.alternativeFFScouterKey = key;
    unawaited(prefs.setAlternativeFFScouterKeyEnabled(true), "FFScouter key");
    unawaited(prefs.setAlternativeFFScouterKey(key), "FFScouter key");
    this.keySetupProgress.isSavedAsAlternative = true;
  }
}

const registrationErrorTexts: Record<number, string> = {
  [ffScouterErrorCodeByName.tooManyAttempts]: "Too many attempts. Please wait and try again.",
  [ffScouterErrorCodeByName.keyNotRegistered]: "Key is invalid. Please check and try again.",
};
