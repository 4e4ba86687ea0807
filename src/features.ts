/** Every feature of the app, one a line. Two branches that each add one merge by themselves. */
export { chaining } from "./pages/chaining/register.ts";
export { ffscouter } from "./pages/ffscouter/register.ts";
export { profile } from "./pages/profile/register.ts";
export { profileOptions } from "./pages/profile_options/register.ts";
export { help } from "./pages/register.ts";
export { settings } from "./pages/settings/register.ts";
export { settingsBrowser } from "./pages/settings_browser/register.ts";
export { shortcuts } from "./pages/shortcuts/register.ts";
export { userscripts } from "./pages/userscripts/register.ts";
export { playerNotes } from "./providers/notes/register.ts";
export { core } from "./providers/register.ts";
export { spies } from "./providers/spies/register.ts";
export { drawer } from "./widgets/drawer/register.ts";
export { noteDialogs } from "./widgets/notes/register.ts";
export { notifications } from "./widgets/notifications/register.ts";
export { spyDialogs } from "./widgets/spies/register.ts";
export { browser } from "./widgets/webviews/register.ts";
