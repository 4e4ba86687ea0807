import { mdiHammerWrench } from "@mdi/js";
import Button from "@mui/material/Button";
import CircularProgress from "@mui/material/CircularProgress";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { Icon } from "../../common/icon.tsx";
import { useOnClock } from "../../common/use_now.ts";

/** Leads to the developer tools, unless the player looks at the page without them and they return by themselves. */
export const DevToolsCooldownButton = observer(({ onTap }: { onTap(): void }) => {
  const end = the("WebViewProvider").devToolsCooldownEnd;
  const seconds = useOnClock((now) => (end === null ? null : Math.max(0, Math.trunc((end - now) / 1000))));
  return (
    <Button
      fullWidth
      variant="contained"
      disabled={end !== null}
      startIcon={end === null ? <Icon path={mdiHammerWrench} /> : <CircularProgress size={20} thickness={4} />}
      onClick={onTap}
    >
      {end === null ? "Open Dev Tools" : `Dev Tools in ${seconds} s`}
    </Button>
  );
});
