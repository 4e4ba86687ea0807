import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { loadedView } from "../common/loaded_view.tsx";

const AuthenticationLoadingWidget = loadedView(() => import("./authentication_loading_widget.tsx"));
const AuthenticationTimeoutWidget = loadedView(() => import("./authentication_timeout_widget.tsx"));

/** Lies over the app while the player's cloud user is looked for; hardly anybody ever sees it. */
export const AuthRecoveryWidget = observer(() => {
  const { view, remaining, isCreating, acknowledge } = the("AuthRecovery");
  if (!view) return null;
  return (
    <div style={{ position: "absolute", inset: 0, zIndex: 1, overflow: "auto", background: "var(--canvas)" }}>
      {view === "waiting" ? (
        <AuthenticationLoadingWidget remaining={remaining} isCreating={isCreating} />
      ) : (
        <AuthenticationTimeoutWidget acknowledge={acknowledge} />
      )}
    </div>
  );
});
