import type { OvikTargetComparisonRow } from "../../providers/targets/ovik_targets.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { PageDialog } from "../../widgets/common/page_dialog.tsx";

/** Lists which targets exist on the Ovik site, in the app, or in both. Opened above the sync dialog. */
export default function OvikTargetsDistribution({
  localAndOvikTargetRows,
}: {
  localAndOvikTargetRows: readonly OvikTargetComparisonRow[];
}) {
  const targetGroups = [
    ["TARGETS ONLY IN OVIK", "(CAN BE IMPORTED)", localAndOvikTargetRows.filter(({ localNote }) => !localNote)],
    [
      "COMMON TARGETS",
      "(ONLY NOTES UPDATED)",
      localAndOvikTargetRows.filter(({ ovikNote, localNote }) => ovikNote && localNote),
    ],
    ["TARGETS ONLY IN ZENDRA KUVO", "(CAN BE EXPORTED)", localAndOvikTargetRows.filter(({ ovikNote }) => !ovikNote)],
  ] as const;
  return (
    <PageDialog title="Ovik targets">
      <div className="k-form">
        {targetGroups.map(([title, hint, listedRows], index) => (
          <div key={title}>
            {index > 0 && <hr />}
            <FormSection title={title}>
              <p className="k-t12 k-quiet" style={{ textAlign: "center" }}>
                {hint}
              </p>
              {listedRows.length === 0 && <i>none</i>}
              {listedRows.map(({ id, name }) => (
                <p key={id}>
                  {name} [{id}]
                </p>
              ))}
            </FormSection>
          </div>
        ))}
      </div>
    </PageDialog>
  );
}
