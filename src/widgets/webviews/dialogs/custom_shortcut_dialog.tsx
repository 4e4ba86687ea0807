import type { Pages } from "../../../config/pages.ts";
import { the } from "../../../config/registry.ts";
import { createCustomShortcut } from "../../../models/shortcuts/shortcut.ts";
import { kuvoIconPath } from "../../../models/shortcuts/shortcut_icon_option.ts";
import { usePageHandle } from "../../common/page_handle.ts";
import { ShortcutDialog } from "../../shortcuts/shortcut_dialog.tsx";

const maxNameLength = 30;
const defaultBorderColor = 0xffff9800;

/** Creates a shortcut to a web page. */
export default function CustomShortcutDialog({ initialName, url }: Pages["CustomShortcutDialog"]) {
  const { close } = usePageHandle();
  return (
    <ShortcutDialog
      initialValues={{
        name: initialName.slice(0, maxNameLength),
        url,
        iconUrl: kuvoIconPath,
        color: defaultBorderColor,
        iconColor: null,
      }}
      submitLabel="Add"
      maxNameLength={maxNameLength}
      onSubmit={(values) => the("ShortcutsProvider").activateShortcut(createCustomShortcut(values))}
      onClose={() => close()}
    />
  );
}
