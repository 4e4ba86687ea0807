import { ExplanationDialog } from "../../common/explanation_dialog.tsx";

/** Explains how to show the tab bar again, after the user has hidden it. */
export default function TabsHideReminderDialog() {
  return (
    <ExplanationDialog
      title="You have hidden your tabs!"
      closeButtonLockSeconds={8}
      paragraphs={[
        "Just a quick reminder: swiping up/down the title bar will hide/show your tab bar, so that you can enjoy more space when needed!",
        "This feature can be completely disabled in Settings.",
      ]}
    />
  );
}
