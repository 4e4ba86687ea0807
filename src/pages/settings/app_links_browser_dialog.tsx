import { ExplanationDialog } from "../../widgets/common/explanation_dialog.tsx";

/**
 * Explains how to make the device open the game's links in an external browser. Shown after that browser was selected,
 * because the app itself can't change device settings.
 */
export default function AppLinksBrowserDialog() {
  return (
    <ExplanationDialog
      icon={null}
      title="Important! External browser and default Zendra links"
      closeLabel="Disregard"
      paragraphs={[
        "Please be aware that Zendra Kuvo will open Zendra links by default, unless you change this behavior in your device's system settings.",
        "This is part of a native integration that is made possible by the Zendra developers.",
        "If you prefer to use an external browser, you WILL NEED to change your device app's settings and deselect the 'open supported links' option inside of the 'open by default' section, so that Zendra Kuvo no longer tries to open Zendra links by default.",
        "Otherwise, Zendra Kuvo won't be able to redirect to any other browser (and the in-app browser will also fail to open).",
      ]}
    />
  );
}
