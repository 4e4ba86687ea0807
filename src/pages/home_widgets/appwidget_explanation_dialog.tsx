/*
 * Shows a fixed message to a user who has just added a first home-screen widget. It takes no props
 * and keeps no state, so showing it only once is up to the code that opens it.
 */
import { ExplanationDialog } from "../../widgets/common/explanation_dialog.tsx";

/** Shown once, after the user has added their first home-screen widget. */
export default function AppwidgetExplanationDialog() {
  return (
    <ExplanationDialog
      icon={null}
      title="Home Widget"
      closeLabel="Awesome!"
      paragraphs={[
        "You have installed your first home screen widget!",
        "Please be aware that you can change several options (such as the theme) in the Settings menu here in the main app.",
        "Also, don't forget to visit the Tips section as there are a few hints and recommendations regarding battery consumption, refresh timer restrictions and others.",
      ]}
    />
  );
}
