import { mdiHammerWrench } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { useClockValue } from "../../common/use_clock_value.ts";
import { OptionButton } from "./option_row.tsx";

/**
 * Button that opens the developer tools. The user can hide the tools for some seconds to use the web page. During that
 * time, the button is disabled and counts down.
 */
export const DevToolsCooldownButton = observer(({ onTap }: { onTap(): void }) => {
  const cooldownEnd = the("WebViewProvider").devToolsCooldownEnd;
  const secondsLeft = useClockValue((now) =>
    cooldownEnd === null ? null : Math.max(0, Math.trunc((cooldownEnd - now) / 1000)),
  );
  return (
    <OptionButton
      icon={cooldownEnd === null ? mdiHammerWrench : <CircularProgress size="1.25rem" thickness={4} />}
      text={cooldownEnd === null ? "Open Dev Tools" : `Dev Tools in ${secondsLeft} s`}
      isDisabled={cooldownEnd !== null}
      onTap={onTap}
    />
  );
});
