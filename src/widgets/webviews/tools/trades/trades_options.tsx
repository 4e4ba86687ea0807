import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../../../config/registry.ts";
import {
  isTradeSiteConfiguredOnHost,
  type TradeSiteName,
  tradeSites,
} from "../../../../providers/trades/trade_sites.ts";
import { analytics } from "../../../../services/analytics.ts";
import { FormSection, SwitchRow } from "../../../common/form.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";
import { SettingSwitchRow } from "../../../common/setting_switch_row.tsx";

const tradeSiteDescriptions: Record<TradeSiteName, string> = {
  zendraExchange:
    "If you are a professional trader and have an account with Zendra Exchange, you can activate the sync functionality here",
  zendraW3b:
    "ZendraW3B is a focused lens on the Zendra economy. It aggregates bazaar and market signals so traders can price items quickly and generate editable receipts.",
};
const profitOptionDescriptions: Record<TradeSiteName, string> = {
  zendraExchange:
    "By enabling this option, you will be shown additional white figures with total and individual item profits: one refers to market value profit and the other to Zendra Exchange profit.\n\nIn order to try to avoid Zendra market price manipulations, Zendra Exchange uses a custom formula to evaluate base price, and calculates profit as the difference between this base and your buying price.\n\nZendra Kuvo also shows the difference between Zendra market price and your buying price as a more commonly understood measure of profit, albeit one that sometimes works poorly for infrequently traded items.",
  zendraW3b:
    "By enabling this option, Zendra Kuvo will show detailed market-based profit comparisons for ZendraW3B-priced items, both per item and for the whole trade.\n\nThese figures compare ZendraW3B receipt prices against the latest market prices available to the app, which makes them especially useful as a quick pricing reference while trading.",
};

const TradesOptions = observer(() => {
  useEffect(() => analytics.logScreenView("trades_options"), []);
  return (
    <PageDialog title="Trade Calculator">
      <div className="k-form">
        <SettingSwitchRow
          settingName="tradeCalculatorEnabled"
          label="Use trade calculator"
          help="Consider deactivating the trade calculator if it impacts performance or you just simply would not prefer to use it"
        />
        <hr />
        <FormSection title="TRADERS' SITES">
          <p className="k-help">Only one external trading service can be active at a time.</p>
          <TradeSiteSwitch name="zendraExchange" />
          <TradeSiteSwitch name="zendraW3b" />
        </FormSection>
      </div>
    </PageDialog>
  );
});
export default TradesOptions;

const TradeSiteSwitch = observer(({ name }: { name: TradeSiteName }) => {
  const settings = the("SettingsProvider");
  const { tradeCalculatorEnabled: isOn, zendraExchangeEnabledStatusRemoteConfig: isExchangeAllowed } = settings;
  const { name: label } = tradeSites[name];
  if (name === "zendraExchange" && !isExchangeAllowed) {
    return <p className="k-help k-red">Zendra Exchange has been disabled temporarily</p>;
  }
  const isSiteConfigured = isTradeSiteConfiguredOnHost(name);
  const isActiveSite = settings.tradePriceProvider === name;
  return (
    <>
      <SwitchRow
        label={label}
        help={
          isSiteConfigured ? tradeSiteDescriptions[name] : "Not offered: the app's configuration has no address for it."
        }
        disabled={!isOn || !isSiteConfigured}
        value={isActiveSite}
        onChange={(on) => {
          settings.tradePriceProvider = on ? name : "none";
        }}
      />
      {isActiveSite && isSiteConfigured && (
        <SettingSwitchRow
          settingName="tradeProfitsShown"
          isIndented
          label="Show detailed profits"
          help={<span style={{ whiteSpace: "pre-line" }}>{profitOptionDescriptions[name]}</span>}
          disabled={!isOn}
        />
      )}
    </>
  );
});
