import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { channelOf, getNotificationChannelsModifiers } from "../../services/notification_channels.ts";

/** Looks for newer versions of the player's scripts and tells of them, once for the same ones. */
export class ScriptUpdateNotice {
  private _told: ReadonlySet<string> = new Set();

  async check() {
    const scripts = find("UserScriptsProvider");
    if (!scripts?.userScriptsEnabled) return;
    // With the version that the player has: once they take the newer one, the next is news again.
    const outdated = () =>
      scripts.userScriptList
        .filter(({ updateStatus }) => updateStatus === "updateAvailable")
        .map(({ name, version }) => `${name} ${version}`);
    // What an earlier start has found is no news, nor what the player has found themselves.
    this._told = new Set([...this._told, ...outdated()]);
    await scripts.checkForUpdates();
    const found = outdated();
    const isNews = found.some((one) => !this._told.has(one));
    this._told = new Set(found);
    if (!isNews || !scripts.userScriptsNotifyUpdates) return;
    await platform().notifications.show({
      purpose: "userscripts",
      id: 777,
      title: "Userscript updates",
      body:
        found.length === 1
          ? "One of your scripts has a newer version"
          : `${found.length} of your scripts have newer versions`,
      payload: "scriptupdate",
      channel: channelOf("Manual scripts", await getNotificationChannelsModifiers()),
      icon: "notification_icon",
      color: 0xff9e9e9e,
    });
  }
}
