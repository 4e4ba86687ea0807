import { join } from "node:path";
import { readIfThere, replaceFile } from "../files/atomic.ts";

type Tree = { [name: string]: unknown };

const refuses = 2;

/**
 * Preferences that prevent Chromium's own dialogs and external programs. Nobody would see such a dialog, which blocks
 * all input of its tab, and programs would open on the host's machine.
 */
const ours: Tree = {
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
      bluetooth_guard: refuses,
      federated_identity_api: refuses,
      // Blocks location, camera and microphone, which would be those of the host's machine. Web pages then offer
      // alternatives at once.
      geolocation: refuses,
      hid_guard: refuses,
      media_stream_camera: refuses,
      media_stream_mic: refuses,
      notifications: refuses,
      serial_guard: refuses,
      usb_guard: refuses,
    },
  },
};

const isTree = (value: unknown): value is Tree => typeof value === "object" && value !== null && !Array.isArray(value);

function merged(old: unknown, wanted: Tree): Tree {
  const tree = isTree(old) ? { ...old } : {};
  for (const [name, value] of Object.entries(wanted)) tree[name] = isTree(value) ? merged(tree[name], value) : value;
  return tree;
}

/** Writes the preferences to the profile. Has to run before each start, as Chromium rewrites the file while it runs. */
export async function setPreferences(profile: string) {
  const path = join(profile, "Default", "Preferences");
  const bytes = await readIfThere(path);
  let old: unknown;
  try {
    old = bytes && JSON.parse(Buffer.from(bytes).toString("utf8"));
  } catch {
    // Replaces an unreadable file, as Chromium itself would do.
  }
  await replaceFile(path, JSON.stringify(merged(old, ours)));
}
