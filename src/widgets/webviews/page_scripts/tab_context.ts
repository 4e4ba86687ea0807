interface TabInfoForUserscripts {
  uid?: string;
  state?: { uid: string; isActiveTab: boolean; isWebViewVisible: boolean };
}

/** Stores the tab's id in the web page, where userscripts can read it. */
export function storeTabIdForUserscripts(uid: string) {
  const page = window as unknown as { __zendrakuvo?: { tab?: TabInfoForUserscripts } };
  page.__zendrakuvo ??= {};
  page.__zendrakuvo.tab ??= {};
  const tab = page.__zendrakuvo.tab;
  if (tab.uid !== uid) {
    const isUidDefined = Reflect.defineProperty(tab, "uid", { value: uid, enumerable: true });
    if (!isUidDefined) Reflect.set(tab, "uid", uid);
  }
  tab.state ??= { uid, isActiveTab: false, isWebViewVisible: false };
}
