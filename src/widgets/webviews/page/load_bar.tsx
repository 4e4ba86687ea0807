import { observer } from "mobx-react-lite";
import type { LoadPhase } from "../../../platform/web_views.ts";

/** How much of the bar is filled in each phase, from 0 to 1. */
const filledFractionByPhase: Record<LoadPhase, number> = { requested: 0.1, started: 0.3, documentReady: 0.8, ended: 1 };

/** A thin bar that shows how far a web page has loaded. It keeps its height when the page has loaded. */
export const LoadBar = observer(({ page }: { page: { readonly loadPhase: LoadPhase } }) => (
  <div className="k-load">
    {page.loadPhase !== "ended" && <i style={{ transform: `scaleX(${filledFractionByPhase[page.loadPhase]})` }} />}
  </div>
));
