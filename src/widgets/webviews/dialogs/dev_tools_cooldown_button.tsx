import { mdiHammerWrench } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { useClockValue } from "../../common/use_clock_value.ts";
import { OptionRow } from "./option_row.tsx";

/**
 * Opens the developer tools. While they are hidden for some seconds, the button is disabled and shows the time until
 * they open again.
 */
export const DevToolsCooldownButton = observer(({ onTap }: { onTap(): void }) => {
  const cooldownEnd = the("WebViewProvider").devToolsCooldownEnd;
  const secondsLeft = useClockValue((now) =>
    cooldownEnd === null ? null : Math.max(0, Math.trunc((cooldownEnd - now) / 1000)),
  );
  return (
    <OptionRow
      icon={cooldownEnd === null ? mdiHammerWrench : <CircularProgress size="1.25rem" thickness={4} />}
      text={cooldownEnd === null ? "Open Dev Tools" : `Dev Tools in ${secondsLeft} s`}
      isDisabled={cooldownEnd !== null}
      onTap={onTap}
    />
  );
});
