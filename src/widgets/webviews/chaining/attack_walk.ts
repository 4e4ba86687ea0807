import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { HealingPages } from "../../../models/browser/healing_pages.ts";
import type { TargetModel } from "../../../models/chaining/target_model.ts";
import { gamePageOf } from "../../../services/game_page.ts";
import { attackUrl } from "../../../services/open_link.ts";
import { showToast, type ToastRequest } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { type NextTarget, nameAt, nextTarget, profileOf } from "./next_target.ts";
import { targetNote } from "./target_note.ts";

/** The page of whatever browser the player attacks in. */
export interface WalkedPage {
  readonly currentUrl: string;
  /** The same, or what it has set out for and not reached yet. */
  readonly destination: string;
  load(url: string): void;
  setBackButton(closesBrowser: boolean): void;
}

interface Options {
  /** Who can't be attacked is skipped: the first too, and later ones. */
  skips: () => { first: boolean; later: boolean };
  /** How the player ends the series by hand. */
  howToEnd?: string;
  /** Its toasts lie over the browser's side of the screen. */
  ofBrowser: boolean;
}

/** How many are looked up for one move. */
const firstTries = 10;
const laterTries = 3;
/** A page that doesn't come keeps nobody from going on. */
const arrivalMs = 5000;

/** Whom an attack page is about. */
function attackedIn(url: string): string | undefined {
  const page = gamePageOf(url);
  return page?.name === "attack" ? String(page.id) : undefined;
}

const out = "either in jail, hospital or in a different country";

/** Leads the player through a series of attacks, from one target's page to the next. */
export class AttackWalk {
  /** None: the page is an ordinary one. */
  series: ChainingPayload | null = null;
  /** In the series, of the target at hand. */
  place = 0;
  /** The next target is looked for, or its page is on its way. */
  isBusy = false;
  /** The chain's clock stands above the page. */
  isChainShown = false;
  /** Whose page was opened, or seen again, since the lists were last told. */
  private _attacked: readonly string[] = [];
  private _closeNote: (() => void) | undefined;
  /** The player went for medicine since the last search began, and hasn't come back by the bar's first button. */
  private _isHealing = false;
  /** They closed the browser since then: nothing more is looked for or said. */
  private _isClosed = false;
  private readonly _page: WalkedPage;
  private readonly _options: Options;

  constructor(page: WalkedPage, options: Options) {
    this._page = page;
    this._options = options;
    makeAutoObservable<AttackWalk, "_page" | "_options" | "_attacked" | "_closeNote">(
      this,
      { series: observableRef, _attacked: observableRef, _page: false, _options: false, _closeNote: false },
      { autoBind: true },
    );
  }

  get isAtLast(): boolean {
    return this.series !== null && this.place >= this.series.attackIdList.length - 1;
  }

  /** The series from the target at hand on, for a page that takes this one's place. */
  get rest(): ChainingPayload | null {
    if (!this.series) return null;
    const { attackIdList, attackNameList, attackNotesList, attackNotesColorList } = this.series;
    const shown = this._placeShown;
    // The next one's page may still be on its way: the other begins with the one before, and nobody is passed by.
    const from = shown < 0 ? this.place : Math.min(shown, this.place);
    return {
      ...this.series,
      attackIdList: attackIdList.slice(from),
      attackNameList: attackNameList.slice(from),
      attackNotesList: attackNotesList.slice(from),
      attackNotesColorList: attackNotesColorList.slice(from),
    };
  }

  /** The same for when the app has loaded anew: nobody will have told the lists of these attacks. */
  get restOverReload(): ChainingPayload | null {
    return this.rest && { ...this.rest, attackedBefore: this._attacked };
  }

  /** The target's name while their page, or the way there, is on screen. */
  get title(): string | null {
    if (!this.series) return null;
    const place = this._page.currentUrl === "" ? this.place : this._placeShown;
    return place < 0 ? null : nameAt(this.series, place);
  }

  /** Of the target whose page has this address; null: of none. */
  nameIn(url: string): string | null {
    const { series } = this;
    const place = series?.attackIdList.indexOf(attackedIn(url) ?? "") ?? -1;
    return series && place >= 0 ? nameAt(series, place) : null;
  }

  /** In the series, of whom the page on screen is about; -1: of nobody. */
  private get _placeShown(): number {
    return this.series?.attackIdList.indexOf(attackedIn(this._page.currentUrl) ?? "") ?? -1;
  }

  /** Takes the place of whatever series there was. The first target's page is opened by whoever starts it. */
  start(series: ChainingPayload) {
    this.end();
    this.series = structuredClone(series);
    this.place = 0;
    this._attacked = [...new Set([...(series.attackedBefore ?? []), series.attackIdList[0]!])];
    // It has read its list by the time that it is told of attacks.
    find("TargetsProvider");
    this.isChainShown = find("ChainStatusController")?.watcherActive ?? false;
  }

  end() {
    this.report();
    this._closeNote?.();
    this.series = null;
    this.isBusy = false;
  }

  /** The series waits in its tab. */
  closeBrowser() {
    this._isClosed = true;
    this._closeNote?.();
    this.report();
  }

  /** The player sees the page again: whoever still stands there may be fought only now, after the lists were told. */
  comeBack() {
    const id = this.series?.attackIdList[this.place];
    const isThere = id !== undefined && this._placeShown === this.place;
    if (isThere && !this._attacked.includes(id)) this._attacked = [...this._attacked, id];
  }

  /** While the first target's page loads: whether it is the right one, and what there is to know. */
  begin() {
    const { first } = this._options.skips();
    unawaited(this._go(0, first ? firstTries : 0), "first attack");
  }

  next() {
    if (this.isBusy || !this.series) return;
    if (this.isAtLast) {
      this._tell({ text: "This is the last target" });
      return;
    }
    // Beside the app the player sees at once what became of the last one.
    if (find("WebViewProvider")?.webViewSplitActive) this.report(true);
    const { later } = this._options.skips();
    unawaited(this._go(this.place + 1, later ? laterTries : 0), "next attack");
  }

  toggleChain() {
    this.isChainShown = !this.isChainShown;
  }

  /** The attack goes on by the bar's first button. */
  openHealingPage({ url }: HealingPages) {
    this._isHealing = true;
    this._page.load(url);
    this._page.setBackButton(false);
  }

  /** From the medicine, which may still be on its way: a step back could lead to the target before. False: not from there. */
  returnToAttack(): boolean {
    const { series, _isHealing } = this;
    this._isHealing = false;
    if (!series || !_isHealing) return false;
    this._page.load(attackUrl(series.attackIdList[this.place]!));
    return true;
  }

  /** Whoever keeps the targets reads anew what has become of them. */
  report(isPassing = false) {
    const { series, _attacked } = this;
    if (!series || series.skipUpdateAfterAttacks) return;
    this._attacked = [];
    const targets = find("TargetsProvider");
    const war = find("WarController");
    const isKept = (id: string) => (series.warMembers ? war?.memberOf(Number(id)) : targets?.targetOf(Number(id)));
    const ids = _attacked.filter(isKept);
    const update = series.warMembers ? war?.updateSomeMembersAfterAttack : targets?.updateTargetsAfterAttacks;
    if (!update || ids.length === 0) return;
    unawaited(update(ids), "attacked targets");
    const later = `${ids.length} attacked target${ids.length === 1 ? "" : "s"} will auto update in a few seconds!`;
    const now = series.warMembers ? "Updating member" : "Updating target";
    this._tell({ text: isPassing ? now : later, seconds: isPassing ? 1 : 4 });
  }

  /** Without tries the target at that place is taken as is. */
  private async _go(from: number, tries: number) {
    const { series } = this;
    if (!series) return;
    const { destination: before } = this._page;
    this._isHealing = false;
    this._isClosed = false;
    let found: NextTarget | undefined;
    if (tries > 0) {
      this._setBusy(true);
      found = await nextTarget(series, from, tries, () => this._isClosed);
      // Another series may have begun meanwhile, or this one ended.
      if (this.series !== series) return;
      // It fetches no player from where they went meanwhile: to their medicine, by a link, or to a login.
      const isElsewhere = this._isHealing || this._hasLeft(before);
      if (this._isClosed || (found.place && isElsewhere)) {
        this._setBusy(false);
        return;
      }
      this._tellSkipped(found);
    }
    const place = found ? found.place : from;
    if (place !== null) {
      const opened = place === this.place ? undefined : this._open(series, from, place);
      unawaited(this._showNote(series, place, found?.profile), "note");
      await opened;
    }
    if (this.series === series) this._setBusy(false);
  }

  private _hasLeft(before: string): boolean {
    const { destination } = this._page;
    return destination !== "" && destination !== before && attackedIn(destination) === undefined;
  }

  private _setBusy(isBusy: boolean) {
    this.isBusy = isBusy;
  }

  /** Done once its page is there: a second tap on "next" must not pass somebody by. */
  private async _open(series: ChainingPayload, from: number, place: number) {
    const id = series.attackIdList[place]!;
    const before = { place: this.place, _attacked: this._attacked };
    this.isBusy = true;
    this.place = place;
    // A first one who was skipped wasn't attacked.
    this._attacked = [...(from === 0 ? this._attacked.slice(0, -1) : this._attacked), id];
    this._page.setBackButton(true);
    this._page.load(attackUrl(id));
    const hasCome = () => attackedIn(this._page.currentUrl) === id;
    await when(() => hasCome() || this._isHealing, { timeout: arrivalMs }).catch(() => undefined);
    // Whom the player hasn't seen before they went for medicine is still the next.
    if (this.series === series && this._isHealing && !hasCome()) runInAction(() => Object.assign(this, before));
  }

  private _tellSkipped({ place, skipped }: NextTarget) {
    if (skipped.length === 0) return;
    const names = skipped.join(", ");
    const { howToEnd } = this._options;
    const none = `No more targets, all remaining are ${out} (${names})${howToEnd ? `\n\n${howToEnd}` : ""}`;
    this._tell({ text: place === null ? none : `Skipped ${names}, ${out}`, seconds: 5 });
  }

  /** `profile`: undefined while nobody has asked for it. */
  private async _showNote(series: ChainingPayload, place: number, profile: TargetModel | null | undefined) {
    this._closeNote?.();
    if (!series.showNotes) return;
    const asks = series.showOnlineFactionWarning && !series.warMembers;
    const known = profile === undefined && asks ? await profileOf(series.attackIdList[place]!) : profile;
    if (this.series !== series || this.place !== place || this._isClosed) return;
    const note = targetNote(series, place, (asks && known) || null);
    this._closeNote = note ? this._tell(note) : undefined;
  }

  private _tell(request: ToastRequest) {
    return showToast({ ...request, ofBrowser: this._options.ofBrowser });
  }
}
