import type { TabPage } from "../../widgets/webviews/page/page_module.ts";

/** Props of each tool in the developer tools, such as the terminal. */
export interface ToolTabProps {
  page: TabPage;
  /** Hides the tools while a page of the app is open in front of them (true), or shows them again (false). */
  setDevToolsHidden(areHidden: boolean): void;
}
