import { ExplanationDialog } from "../../common/explanation_dialog.tsx";

export default function TabsExcessDialog() {
  return (
    <ExplanationDialog
      title="Too many tabs?"
      paragraphs={["Remember you can close tabs by double or triple tapping them!", "See Tips for more information!"]}
    />
  );
}
