/*
 * Renders a dialog with two fixed paragraphs that compare the browsers; it takes no props, keeps
 * no state and can also be closed by a tap outside.
 */
import { ExplanationDialog } from "../../widgets/common/explanation_dialog.tsx";

/** Explains the choice between the in-app browser and an external one. */
export default function BrowserInfoDialog() {
  return (
    <ExplanationDialog
      icon={null}
      title="Browser type"
      closesOnOutsideTap
      paragraphs={[
        "Choosing the in-app browser offers a better experience and additional features, such as foreign stock uploading to a common database in Ovik that everyone benefits from.",
        "Please consider using it, unless you have issues, in which case you can select your mobile phone's default browser (external).",
      ]}
    />
  );
}
