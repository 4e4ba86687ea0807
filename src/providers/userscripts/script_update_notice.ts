import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { channelOf, getNotificationChannelsModifiers } from "../../services/notification_channels.ts";

/** Looks for newer versions of the player's scripts and tells of them, once for the same ones. */
export class ScriptUpdateNotice {
  private _told: number | undefined;

  async check() {
    const scripts = find("UserScriptsProvider");
    if (!scripts?.userScriptsEnabled) return;
    // What an earlier start has found is no news.
    this._told ??= scripts.userScriptList.filter(({ updateStatus }) => updateStatus === "updateAvailable").length;
    const found = await scripts.checkForUpdates();
    const isNews = found > this._told;
    this._told = found;
    if (!isNews || !scripts.userScriptsNotifyUpdates) return;
    await platform().notifications.show({
      purpose: "userscripts",
      id: 777,
      title: "Userscript updates",
      body: found === 1 ? "One of your scripts has a newer version" : `${found} of your scripts have newer versions`,
      payload: "scriptupdate",
      channel: channelOf("Manual scripts", await getNotificationChannelsModifiers()),
      icon: "notification_icon",
      color: 0xff9e9e9e,
    });
  }
}
