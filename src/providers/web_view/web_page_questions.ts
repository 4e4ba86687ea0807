import { makeAutoObservable, observable, observableRef, runInAction } from "mobx";
import type { WebPageDialog } from "../../platform/web_views.ts";

/** "login": for a website with HTTP authentication. */
interface QuestionDetails extends Partial<Omit<WebPageDialog, "kind">> {
  kind: WebPageDialog["kind"] | "login";
  /** Host name of the website that asks. Empty: unknown. */
  host: string;
  /**
   * Whether the question opens while the user looks at another tab. Its buttons then don't get the keyboard focus, as the
   * user may be typing.
   */
  isUnexpected?: boolean;
}

/** What the user has typed into the fields of a question. */
interface TypedFields {
  text: string;
  user: string;
  password: string;
}

export interface WebPageQuestion extends QuestionDetails {
  id: number;
  /** What the user has typed so far. The text stays while another tab is on the screen. */
  fields: TypedFields;
  /** Closes the question. Null: the user has cancelled. Undefined: the question has become pointless. */
  close(answer: TypedFields | null | undefined): void;
}

let lastQuestionId = 0;

/**
 * The open questions about one web page. The first one is drawn over the page's picture, so it disappears and returns
 * with its tab.
 */
export class WebPageQuestions {
  private _open: readonly WebPageQuestion[] = [];

  constructor() {
    makeAutoObservable<WebPageQuestions, "_open">(this, { _open: observableRef });
  }

  get first(): WebPageQuestion | undefined {
    return this._open[0];
  }

  /** Whether a script of the web page waits for the answer, so that the page's whole process stands still. */
  get isBlocking(): boolean {
    return this._open.some(({ number }) => number !== undefined);
  }

  /** Asks the user. See `WebPageQuestion.close` for the result. */
  ask(details: QuestionDetails): Promise<TypedFields | null | undefined> {
    return new Promise((done) => {
      const question: WebPageQuestion = {
        ...details,
        id: ++lastQuestionId,
        fields: observable({ text: details.initial ?? "", user: "", password: "" }),
        close: (answer) => {
          runInAction(() => {
            this._open = this._open.filter((one) => one !== question);
          });
          done(answer);
        },
      };
      this._open = [...this._open, question];
    });
  }

  /** Cancels the question that the user sees. Returns false if there is none. */
  cancelFirst(): boolean {
    const { first } = this;
    first?.close(null);
    return first !== undefined;
  }

  /** Closes all questions, or only the web page's own dialog, because the page is gone or has moved on. */
  withdraw(which: "all" | "dialog") {
    for (const question of this._open) if (which === "all" || question.number !== undefined) question.close(undefined);
  }
}
