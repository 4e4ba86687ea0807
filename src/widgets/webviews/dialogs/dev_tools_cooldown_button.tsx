import { mdiHammerWrench } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { useOnClock } from "../../common/use_now.ts";
import { OptionRow } from "./option_row.tsx";

/** Leads to the developer tools, unless the player looks at the page without them and they return by themselves. */
export const DevToolsCooldownButton = observer(({ onTap }: { onTap(): void }) => {
  const end = the("WebViewProvider").devToolsCooldownEnd;
  const seconds = useOnClock((now) => (end === null ? null : Math.max(0, Math.trunc((end - now) / 1000))));
  return (
    <OptionRow
      icon={end === null ? mdiHammerWrench : <CircularProgress size="1.25rem" thickness={4} />}
      text={end === null ? "Open Dev Tools" : `Dev Tools in ${seconds} s`}
      isOff={end !== null}
      run={onTap}
    />
  );
});
