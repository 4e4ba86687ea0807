import { join } from "node:path";
import { readFileBytesIfExists, replaceFileOrRetryLater } from "../files/atomic_files.ts";

type PreferenceTree = { [name: string]: unknown };

/** Chromium's number for a permission that is always denied. */
const blockedPermission = 2;

/**
 * Preferences that prevent Chromium's own dialogs and external programs. Nobody would see such a dialog, which blocks
 * all input of its tab, and programs would open on the host's machine.
 */
const requiredPreferences: PreferenceTree = {
  // Blocks URLs that open other programs. The client opens them on the user's own device instead.
  policy: {
    url_blocklist: ["*"],
    url_allowlist: ["http://*", "https://*", "about:*", "blob:*", "data:*"],
  },
  // Downloads PDF files, as Chromium's own viewer doesn't appear in pictures.
  plugins: { always_open_pdf_externally: true },
  custom_handlers: { enabled: false },
  printing: { enabled: false },
  hardware: { screen_capture_enabled: false },
  // Disables Chromium's history, which would keep visited sites and URLs that log a player in. The app stores the
  // history of each tab.
  history: { saving_disabled: true },
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    default_content_setting_values: {
      bluetooth_guard: blockedPermission,
      federated_identity_api: blockedPermission,
      // Blocks location, camera and microphone, which would be those of the host's machine. Web pages then offer
      // alternatives at once.
      geolocation: blockedPermission,
      hid_guard: blockedPermission,
      media_stream_camera: blockedPermission,
      media_stream_mic: blockedPermission,
      notifications: blockedPermission,
      serial_guard: blockedPermission,
      usb_guard: blockedPermission,
    },
  },
};

const isPreferenceTree = (value: unknown): value is PreferenceTree =>
  typeof value === "object" && value !== null && !Array.isArray(value);

function mergePreferences(oldValue: unknown, requiredValues: PreferenceTree): PreferenceTree {
  const mergedTree = isPreferenceTree(oldValue) ? { ...oldValue } : {};
  for (const [name, value] of Object.entries(requiredValues))
    mergedTree[name] = isPreferenceTree(value) ? mergePreferences(mergedTree[name], value) : value;
  return mergedTree;
}

/** Writes the preferences to the profile. Has to run before each start, as Chromium rewrites the file while it runs. */
export async function writePreferences(profileFolder: string) {
  const path = join(profileFolder, "Default", "Preferences");
  const bytes = await readFileBytesIfExists(path);
  let oldPreferences: unknown;
  try {
    oldPreferences = bytes && JSON.parse(Buffer.from(bytes).toString("utf8"));
  } catch {
    // Replaces an unreadable file, as Chromium itself would do.
  }
  await replaceFileOrRetryLater(path, JSON.stringify(mergePreferences(oldPreferences, requiredPreferences)));
}
