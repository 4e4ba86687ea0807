import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";

/** What each of the tools is given. */
export interface ToolTab {
  page: ToolPage;
  /** True: the tools make room for a page of the app; false: it is closed. */
  leaveFor(isAway: boolean): void;
}
