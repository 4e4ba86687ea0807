/** Commands entered in the terminal, which the user can recall and run again. */
export class CommandHistory {
  private readonly _commands: string[] = [];
  /** Index of the recalled command. Equals the length of the list while no command is recalled. */
  private _recalledIndex = 0;

  add(command: string) {
    if (command !== this._commands.at(-1)) this._commands.push(command);
    this._recalledIndex = this._commands.length;
  }

  /** Returns the next older command, or the oldest one again at the end. Undefined if there are no commands. */
  recallPrevious(): string | undefined {
    this._recalledIndex = Math.max(0, this._recalledIndex - 1);
    return this._commands[this._recalledIndex];
  }
  /** Returns the next newer command, or "" after the newest one. Undefined if there are no commands. */
  recallNext(): string | undefined {
    if (this._commands.length === 0) return undefined;
    this._recalledIndex = Math.min(this._commands.length, this._recalledIndex + 1);
    return this._commands[this._recalledIndex] ?? "";
  }
}
