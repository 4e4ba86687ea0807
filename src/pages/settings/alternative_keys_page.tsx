/*
 * Lets the user enter a separate API key for each outside service that has an address configured.
 * A table ties a service to its fields on UserController and to the prefs functions that store
 * them, and one section component works for every row of it. A change goes to UserController at
 * once, so that the running app uses it, and to prefs, so that it is kept.
 */
import { mdiInformationOutline } from "@mdi/js";
import TextField from "@mui/material/TextField";
import { runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { hasServiceAddress } from "../../services/outside_service.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, FormSection, SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

/**
 * The const assertion keeps the field names as literal types, which lets
 * userController[enabledField] and userController[keyField] be type-checked. The save functions
 * are stored detached from prefs and must work without it as their receiver.
 */
const keyServices = [
  {
    service: "ovik",
    title: "OVIK",
    enabledField: "alternativeOvikKeyEnabled",
    keyField: "alternativeOvikKey",
    maxLength: 16,
    saveEnabled: prefs.setAlternativeOvikKeyEnabled,
    saveKey: prefs.setAlternativeOvikKey,
  },
  {
    service: "zendrastats",
    title: "ZENDRA STATS",
    enabledField: "alternativeZendraStatsKeyEnabled",
    keyField: "alternativeZendraStatsKey",
    maxLength: 19,
    saveEnabled: prefs.setAlternativeZendraStatsKeyEnabled,
    saveKey: prefs.setAlternativeZendraStatsKey,
  },
  {
    service: "ffscouter",
    title: "FFSCOUTER",
    enabledField: "alternativeFFScouterKeyEnabled",
    keyField: "alternativeFFScouterKey",
    maxLength: 19,
    saveEnabled: prefs.setAlternativeFFScouterKeyEnabled,
    saveKey: prefs.setAlternativeFFScouterKey,
  },
] as const;

/** Sets separate API keys for outside services, which otherwise use the user's game API key. */
export default function AlternativeKeysPage() {
  // Filtering comes before numbering, so the first section that is shown never has a line above
  // it. If ovik has no address, for example, zendrastats gets index 0 and starts the form.
  return (
    <PageFrame title="Alternative API keys">
      <div className="k-form">
        {keyServices
          .filter(({ service }) => hasServiceAddress(service))
          .map((service, serviceIndex) => (
            <div key={service.title}>
              {serviceIndex > 0 && <hr />}
              <ServiceKeySection service={service} />
            </div>
          ))}
        {hasServiceAddress("ffscouter") && (
          <p className="k-help" style={{ marginTop: 8 }}>
            Tip: You can create and register a dedicated FFScouter key directly from the FFScouter info page (tap the{" "}
            <span style={{ display: "inline-block", verticalAlign: "text-bottom" }}>
              <Icon path={mdiInformationOutline} size="s" />
            </span>{" "}
            icon beside "Use FFScouter" in the settings).
          </p>
        )}
      </div>
    </PageFrame>
  );
}

const ServiceKeySection = observer(({ service }: { service: (typeof keyServices)[number] }) => {
  const userController = the("UserController");
  const { title, enabledField, keyField, maxLength, saveEnabled, saveKey } = service;
  const on = userController[enabledField];
  // Copied from the controller once, when the section mounts; afterwards the field follows the
  // typing. Switching the key off hides the field but keeps this state, so the text is back when
  // it's switched on again.
  const [text, setText] = useState(() => userController.enteredAlternativeKeys[keyField]);
  const toggleAlternativeKey = (value: boolean) => {
    // Changes the observable inside a MobX action, and before the saving starts, so the switch
    // reacts without waiting for the storage.
    runInAction(() => {
      userController[enabledField] = value;
    });
    unawaited(saveEnabled(value), title);
  };

  return (
    <FormSection title={title}>
      <SwitchRow label="Alternative key enabled" value={on} onChange={toggleAlternativeKey} />
      {on && (
        <FormRow label="Key">
          <TextField
            value={text}
            placeholder="The game's key"
            sx={{ width: 190 }}
            slotProps={{
              htmlInput: {
                "aria-label": `${title} key`,
                maxLength,
                autoComplete: "off",
                ...noAutoCorrectProps,
              },
            }}
            onChange={(event) => {
              // Runs on every change of the text, so there is no save button and a half-typed key
              // is stored as well.
              const typedKey = event.target.value;
              setText(typedKey);
              userController[keyField] = typedKey;
              // Spaces around the key are trimmed in the stored copy alone. Trimming the field's
              // own text would alter it under the user's cursor.
              unawaited(saveKey(typedKey.trim()), title);
            }}
          />
        </FormRow>
      )}
    </FormSection>
  );
});
