import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { getChannel, getNotificationChannelsModifiers } from "../../services/notification_channels.ts";

/** Checks for newer versions of the user's scripts, and shows a notification once for each new version. */
export class ScriptUpdateNotifier {
  /** Outdated scripts of which the user already knows, each as a text with name and installed version. */
  private _knownOutdatedScripts: ReadonlySet<string> = new Set();

  async checkForUpdates() {
    const scriptsProvider = find("UserScriptsProvider");
    if (!scriptsProvider?.userScriptsEnabled) return;
    // Returns each outdated script's name and installed version. Once the user has updated a script, this text differs,
    // so that the script's next new version causes a notification again.
    const getOutdatedScripts = () =>
      scriptsProvider.userScriptList
        .filter(({ updateStatus }) => updateStatus === "updateAvailable")
        .map(({ name, version }) => `${name} ${version}`);
    // Updates that were already found before this check cause no notification.
    this._knownOutdatedScripts = new Set([...this._knownOutdatedScripts, ...getOutdatedScripts()]);
    await scriptsProvider.checkForUpdates();
    const outdatedScripts = getOutdatedScripts();
    const hasNewVersion = outdatedScripts.some((script) => !this._knownOutdatedScripts.has(script));
    this._knownOutdatedScripts = new Set(outdatedScripts);
    if (!hasNewVersion || !scriptsProvider.userScriptsNotifyUpdates) return;
    await platform().notifications.show({
      purpose: "userscripts",
      id: 777,
      title: "Userscript updates",
      body:
        outdatedScripts.length === 1
          ? "One of your scripts has a newer version"
          : `${outdatedScripts.length} of your scripts have newer versions`,
      payload: "scriptupdate",
      channel: getChannel("Manual scripts", await getNotificationChannelsModifiers()),
      icon: "notification_icon",
      color: 0xff9e9e9e,
    });
  }
}
