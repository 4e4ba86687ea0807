import { makeAutoObservable, observableRef } from "mobx";
import type { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";

/** Which of some scripts the player wants, in the order in which they were chosen; all of them to begin with. */
export class ScriptSelection {
  readonly rows: readonly UserScriptModel[];
  chosen: readonly UserScriptModel[];

  constructor(rows: readonly UserScriptModel[]) {
    this.rows = [...rows];
    this.chosen = this.rows;
    makeAutoObservable(this, { rows: false, chosen: observableRef }, { autoBind: true });
  }

  choose(script: UserScriptModel, on: boolean) {
    const others = this.chosen.filter((one) => one !== script);
    this.chosen = on ? [...others, script] : others;
  }
  chooseAll() {
    this.chosen = this.rows;
  }
  chooseNone() {
    this.chosen = [];
  }
}
