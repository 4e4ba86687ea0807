/** The two widgets by the names that their values and the schedule know them by. */
export const widgetNames = ["HomeWidgetZendraKuvo", "HomeWidgetRankedWar"] as const;
export type WidgetName = (typeof widgetNames)[number];

export type WidgetValue = boolean | number | string;
export type WidgetValues = Record<string, WidgetValue>;

/** Home-screen widgets: small pages ("/widgets") that draw these values and nothing else. */
export interface HomeWidgets {
  /** Open widgets show them at once. */
  save(values: WidgetValues): Promise<void>;
  read(key: string): Promise<WidgetValue | undefined>;
  /** Forgets all that was known of the player. */
  forget(): Promise<void>;
  /** Those that a page has shown within the last day and that the player didn't remove. */
  placed(): Promise<WidgetName[]>;
  /** One is on a home screen or open beside the app: whoever only looks at its page has placed none yet. */
  isInstalled(): Promise<boolean>;
  remove(name: WidgetName): Promise<void>;
  /** Sees to it that the placed ones are up to date and stay so, and that nothing is done for none. */
  sync(): Promise<void>;
}

/** What an open widget hears, as JSON. */
export interface WidgetNews {
  /** False: the player has removed it, and nobody brings its values up to date. */
  isPlaced: boolean;
  values: WidgetValues;
  gameSite: string;
  /** Of the host's app: a widget of another one has to load anew. */
  buildNumber: string;
}

/**
 * What it can say: who it is, and that the player tapped its own link. `opened`: not only loaded again; `isInstalled`: from
 * a home screen.
 */
export type WidgetWord = { widget: WidgetName; opened: boolean; isInstalled?: boolean } | { link: string };

/** So often an open widget hears something; after more than twice that its line is dead. */
export const widgetBeatMs = 10_000;
