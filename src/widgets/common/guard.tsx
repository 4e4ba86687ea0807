import { Component, type ReactNode } from "react";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { FileFault } from "../../utils/load_file.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";

export interface Fault {
  error: unknown;
  /** Another try may not be enough. */
  needsFreshPage: boolean;
  /** Draws it anew. */
  retry(): void;
}

interface Props {
  /** What it holds, for the log. */
  name: string;
  /** Stands in its place. */
  fallback(fault: Fault): ReactNode;
  children: ReactNode;
}

interface State {
  fault: { error: unknown } | null;
  tries: number;
}

/** What breaks while it loads or is drawn takes nothing else away: each section, page, dialog, card and tab has its own. */
export class Guard extends Component<Props, State> {
  override state: State = { fault: null, tries: 0 };

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { fault: { error } };
  }
  override componentDidCatch(error: unknown) {
    const { name } = this.props;
    logToUser(`KUVO Crash at ${name}: ${errorText(error)}`);
    logErrorToCrashlytics(`KUVO Crash at ${name}`, error);
  }

  private readonly _retry = () => this.setState(({ tries }) => ({ fault: null, tries: tries + 1 }));

  override render() {
    const { fault, tries } = this.state;
    if (!fault) return this.props.children;
    const { error } = fault;
    const needsFreshPage = error instanceof FileFault ? error.needsFreshPage : tries > 0;
    return this.props.fallback({ error, needsFreshPage, retry: this._retry });
  }
}
