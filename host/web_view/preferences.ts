import { join } from "node:path";
import { readIfThere, replaceFile } from "../files/atomic.ts";

type Tree = { [name: string]: unknown };

const refuses = 2;

/**
 * Whatever Chromium asks or opens by itself, nobody sees: its question takes all input of the tab, and a program starts
 * on the host's machine. So it is told beforehand what the player would answer to somebody they can't see.
 */
const ours: Tree = {
  // Addresses that lead to other programs. Those of a page go to the device in the player's hand.
  policy: {
    url_blocklist: ["*"],
    url_allowlist: ["http://*", "https://*", "about:*", "blob:*", "data:*"],
  },
  // The engine's own reader shows nothing in pictures: the player gets the file.
  plugins: { always_open_pdf_externally: true },
  custom_handlers: { enabled: false },
  printing: { enabled: false },
  hardware: { screen_capture_enabled: false },
  // Each tab's history is the app's. Chromium's own would keep who visited what, and addresses that log a player in.
  history: { saving_disabled: true },
  credentials_enable_service: false,
  profile: {
    password_manager_enabled: false,
    default_content_setting_values: {
      bluetooth_guard: refuses,
      federated_identity_api: refuses,
      // These would also be the host's own place, camera and microphone. Refused, pages offer another way at once.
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

/** Before each start: Chromium writes the same file while it runs. */
export async function setPreferences(profile: string) {
  const path = join(profile, "Default", "Preferences");
  const bytes = await readIfThere(path);
  let old: unknown;
  try {
    old = bytes && JSON.parse(Buffer.from(bytes).toString("utf8"));
  } catch {
    // Chromium would begin anew with a broken one, too.
  }
  await replaceFile(path, JSON.stringify(merged(old, ours)));
}
