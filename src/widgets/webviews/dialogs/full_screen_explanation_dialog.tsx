import { mdiFullscreen } from "@mdi/js";
import { ExplanationDialog } from "../../common/explanation_dialog.tsx";

export default function FullScreenExplanationDialog() {
  return (
    <ExplanationDialog
      icon={mdiFullscreen}
      title="Full screen...!?"
      paragraphs={[
        "You've entered the full screen mode!",
        "Bear in mind that by default all Zendra Kuvo widgets and Zendra chats are hidden, so that you can concentrate on what's important.",
        "If you'd like them to stay, you can change that in the app's Settings menu!",
        "You can also change the safe area's boundaries (top, bottom and sides) you prefer, in case you would like to avoid the front-facing camera or notch getting in the way, or if your phone's rounded corners make tabs difficult to select.",
        "It is also possible to launch the browser in full screen mode by default, or select which action (single tap or long-press) does what.",
        "You can exit the fullscreen mode by tapping again the full screen / window icon in the quick menu of the tab bar, or directly by long-pressing the three-dotted icon (highlighted now in orange color), which might be faster to do. By default a double tap on Zendra's header bar leads out of it, too. If you are not using tabs, so does your device's \"back\".",
        "How do I reload, go forward or back, you may be asking yourself. To reload, pull the page down. To browse forward or back, double tap the active tab and use the corresponding icon!",
        "If you need to exit the browser quickly, you can do so also from the quick menu whenever you are in full screen mode.",
      ]}
    />
  );
}
