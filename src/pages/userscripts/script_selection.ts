/*
 * Holds a fixed list of choices and replaces the array of chosen ones on each change, so observers
 * notice it.
 */
import { makeAutoObservable, observableRef } from "mobx";
import type { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";

/** Scripts selected for an export or import, in the order of selection. Initially, all are selected. */
export class ScriptSelection {
  readonly selectableScripts: readonly UserScriptModel[];
  selectedScripts: readonly UserScriptModel[];

  constructor(scripts: readonly UserScriptModel[]) {
    this.selectableScripts = [...scripts];
    this.selectedScripts = this.selectableScripts;
    // `autoBind` lets the methods be passed around as bare callbacks.
    makeAutoObservable(this, { selectableScripts: false, selectedScripts: observableRef }, { autoBind: true });
  }

  setSelected(script: UserScriptModel, on: boolean) {
    // Taking the script out first prevents duplicates and moves a reselected one to the end:
    // selecting a in [a, b] gives [b, a].
    const otherScripts = this.selectedScripts.filter((otherScript) => otherScript !== script);
    this.selectedScripts = on ? [...otherScripts, script] : otherScripts;
  }
  selectAll() {
    this.selectedScripts = this.selectableScripts;
  }
  deselectAll() {
    this.selectedScripts = [];
  }
}
