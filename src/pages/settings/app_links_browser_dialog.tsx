import { Explanation } from "../../widgets/common/explanation.tsx";

/** Told when links are to open outside. A browser page can't open the device's settings, so it says where they are. */
export default function AppLinksBrowserDialog() {
  return (
    <Explanation
      icon={null}
      title="Important! External browser and default Zendra links"
      closes="Disregard"
      paragraphs={[
        "Please be aware that Zendra Kuvo will open Zendra links by default, unless you change this behavior in your device's system settings.",
        "This is part of a native integration that is made possible by the Zendra developers.",
        "If you prefer to use an external browser, you WILL NEED to change your device app's settings and deselect the 'open supported links' option inside of the 'open by default' section, so that Zendra Kuvo no longer tries to open Zendra links by default.",
        "Otherwise, Zendra Kuvo won't be able to redirect to any other browser (and the in-app browser will also fail to open).",
      ]}
    />
  );
}
