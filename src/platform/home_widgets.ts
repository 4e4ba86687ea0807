/** Names of the home-screen widgets, as used in stored values and in the schedule. */
export const widgetNames = ["HomeWidgetZendraKuvo", "HomeWidgetRankedWar"] as const;
export type WidgetName = (typeof widgetNames)[number];

export type WidgetValue = boolean | number | string;
export type WidgetValues = Record<string, WidgetValue>;

/** Home-screen widgets: small web pages ("/widgets") that only display these values. */
export interface HomeWidgets {
  /** Stores the values and updates open widgets at once. */
  saveValues(values: WidgetValues): Promise<void>;
  readValue(key: string): Promise<WidgetValue | undefined>;
  /** Deletes all values about the user. The widgets' settings stay. */
  deletePlayerValues(): Promise<void>;
  /** Returns the widgets that were open within the last day and that the user hasn't removed. */
  getRecentlyOpenWidgets(): Promise<WidgetName[]>;
  /**
   * Returns whether a widget is on a home screen or open now. Widgets that the user has only looked at in a browser
   * don't count.
   */
  isAnyWidgetInstalledOrOpen(): Promise<boolean>;
  markWidgetAsRemoved(name: WidgetName): Promise<void>;
  /** Starts the regular updates of the widgets' values, or stops them if no widget is placed. */
  startOrStopUpdates(): Promise<void>;
}

/** Message to an open widget, sent as JSON. */
export interface MessageToWidget {
  /** False: the user has removed the widget, so its values are no longer updated. */
  isPlaced: boolean;
  values: WidgetValues;
  gameSite: string;
  /** Build number of the host. A widget of another build has to reload. */
  buildNumber: string;
}

/**
 * Message from a widget: its name after opening, or the link that the user tapped. `opened`: false after an automatic
 * reload. `isInstalled`: the widget is on a home screen.
 */
export type MessageFromWidget = { widget: WidgetName; opened: boolean; isInstalled?: boolean } | { link: string };

/**
 * Interval of heartbeats to open widgets. After more than twice this time without a message, the connection is broken.
 */
export const heartbeatToWidgetsMs = 10_000;
