/** What the player ran, to run it again. */
export class CommandHistory {
  private readonly _commands: string[] = [];
  /** Behind the last one: none is recalled. */
  private _place = 0;

  add(command: string) {
    if (command !== this._commands.at(-1)) this._commands.push(command);
    this._place = this._commands.length;
  }

  /** Undefined: there is none. */
  previous(): string | undefined {
    this._place = Math.max(0, this._place - 1);
    return this._commands[this._place];
  }
  /** Empty behind the last one. */
  next(): string | undefined {
    if (this._commands.length === 0) return undefined;
    this._place = Math.min(this._commands.length, this._place + 1);
    return this._commands[this._place] ?? "";
  }
}
