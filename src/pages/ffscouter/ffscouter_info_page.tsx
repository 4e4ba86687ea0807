/*
 * Explains the FFScouter service, embeds the key setup and, until the service is enabled, offers a
 * button for the user's consent. One `FFScouterInfoPageState` connects the parts: `KeySetup` and
 * the button work on the same object, which holds the progress of the requests and closes the page
 * through the page handle. It lives as long as the page and is disposed with it. If the page was
 * opened for the key setup, it scrolls there after a short delay. The other components show fixed
 * text, apart from one line that depends on the platform's configuration.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import "./ffscouter.css";
import { type FFScouterInfoPageProps, FFScouterInfoPageState } from "./ffscouter_info_page_state.ts";
import { FFScouterLink, KeySetup } from "./key_setup.tsx";

/**
 * Each paragraph is also the React key of its list item, so no two may be the same. They are part
 * of what the user agrees to with the button on this page.
 */
const termsOfUseParagraphs = [
  "FFScouter will make API requests to Zendra using your API key to obtain information about you and your attacks. These requests may be made up to 13 times per day.",
  "Your data will be used to make predictions about the battle stats of people who you attack, or who have attacked you. These estimates will then become public.",
  "The battle stat predictions of other people will be provided to other users of FFScouter (the general public). These estimates, once made, belong to FFScouter.",
  "By using FFScouter, you are contributing to a shared pool of stat estimates. Using it will not update your own public stat estimates and your own raw battle stats will never be provided to anyone else.",
  "You can remove your API key at any time by deleting or pausing it in the Zendra API Settings page. Your private information will be deleted at the next update attempt.",
];

/**
 * Pairs of a kind of data and how long it is kept and who sees it. The first text also serves as a
 * React key and must be unique.
 */
const dataPolicyRows = [
  ["Player ID", "Stored forever, visible to general public"],
  ["Battle Stats", "Stored until account deletion, owners only"],
  ["BSS Private", "Stored until account deletion, owners only"],
  ["BSS Public", "Stored forever, visible to general public"],
  ["Attacks", "Temporary (<10 sec), never stored to database"],
  ["API Key", "Stored until deletion, owners only (debugging)"],
  ["Personal Stats", "Stored until deletion, AI training only"],
];

/**
 * Counted from the effect, which runs after the page has been rendered. Leaving the page earlier
 * cancels the scrolling.
 */
const scrollToKeySetupDelayMs = 300;

/**
 * Explains FFScouter, the service that estimates battle scores, asks for the user's consent, and sets up an API key
 * for it.
 */
const FFScouterInfoPage = observer(({ openKeySetup, isKeyUnregistered }: FFScouterInfoPageProps) => {
  const { close } = usePageHandle();
  // The state takes the props of the first render only; later changes reach just the scrolling
  // effect below. The wrapper around `close` makes sure that it is called without arguments.
  const [state] = useState(() => new FFScouterInfoPageState({ openKeySetup, isKeyUnregistered, close: () => close() }));
  const contentRef = useRef<HTMLDivElement>(null);
  // Returns `dispose` as the cleanup function, so it runs when the page goes away. React calls it
  // without its object, so it must not depend on `this` being passed. After it, a check or
  // registration that is still running no longer stores the key.
  useEffect(() => state.dispose, [state]);
  useEffect(() => {
    // Without this flag, the page stays at the top, where the explanation begins.
    if (!openKeySetup) return;
    const scrollToKeySetup = () => {
      // For an unregistered key, scrolls the registration step to the center, so that the key field above is visible,
      // too.
      const [selector, block] = isKeyUnregistered
        ? ([".k-setup li + li", "center"] as const)
        : ([".k-setup", "start"] as const);
      // Searches only within this page's content, since the page can also lie above other dialogs.
      // `querySelector` returns the first match, so `li + li` finds the second step of the list.
      // If nothing matches, the page doesn't scroll.
      contentRef.current?.querySelector(selector)?.scrollIntoView({ behavior: "smooth", block });
    };
    const timer = window.setTimeout(scrollToKeySetup, scrollToKeySetupDelayMs);
    // Also runs when one of the two props changes, so that at most one timer is pending.
    return () => window.clearTimeout(timer);
  }, [openKeySetup, isKeyUnregistered]);

  // The consent button is shown for each status but 1, for example the -1 of settings that nobody
  // has changed. While enabling runs, `loading` also disables the button, so a second tap can't
  // start another call. Enabling closes the page, unless the key turns out to be unregistered:
  // then the page stays open for the registration.
  return (
    <PageFrame title="FFScouter" isScrolledByFrame={false}>
      <div className="k-scouter">
        <div ref={contentRef}>
          <div className="k-form">
            <AboutSection />
            <FormSection title="Key setup">
              <KeySetup state={state} />
            </FormSection>
            <TermsAndFurtherInfo />
          </div>
        </div>
        {the("SettingsProvider").ffScouterEnabledStatus !== 1 && (
          <div className="k-consent">
            <Button
              variant="contained"
              loading={state.keySetupProgress.isEnabling}
              onClick={() => unawaited(state.enableAndCloseUnlessKeyUnregistered(), "enable FFScouter")}
            >
              Accept & Enable FFScouter
            </Button>
          </div>
        )}
      </div>
    </PageFrame>
  );
});

/**
 * Reads no state and takes no props, so it needs no `observer`.
 */
const AboutSection = () => (
  <FormSection title="About">
    <p>
      FFScouter is a free tool designed to help estimate the difficulty and battle stats of your opponents. Using this
      tool will not expose any information about yourself to other players, nor will you be able to view information
      about others except battle stat estimates. Your actual battle stats, and those of others, will remain private.
    </p>
    <p>
      Any stat estimates made via the free API are available for any person or group to access and use, free of charge,
      for any purpose.
    </p>
    <p className="k-quiet">
      <i>FFScouter is not affiliated with Zendra, it is an independent community tool.</i>
    </p>
  </FormSection>
);

/**
 * Each policy row becomes two siblings, a `dt` and a `dd`, in one array, so their keys must
 * differ. The `dd` therefore gets a space at the end: "API Key" and "API Key ". The line about the
 * developer appears only if the platform's configuration has `usesLocalGame`.
 */
const TermsAndFurtherInfo = () => (
  <>
    <FormSection title="Terms and conditions">
      <p>By using FFScouter you agree to the following:</p>
      <ul style={{ margin: 0, paddingLeft: 20 }}>
        {termsOfUseParagraphs.map((term) => (
          <li key={term} style={{ marginTop: 8 }}>
            {term}
          </li>
        ))}
      </ul>
    </FormSection>
    <FormSection title="Data policy">
      <dl className="k-policy">
        {dataPolicyRows.map(([dataKind, retention]) => [
          <dt key={dataKind}>
            <b>{dataKind}</b>
          </dt>,
          <dd key={`${dataKind} `} className="k-quiet">
            {retention}
          </dd>,
        ])}
      </dl>
      <p className="k-quiet">
        <i>
          Your attack history is never saved to the database, shared, or sold. Your own bss_public is not updated by
          registering; it is generated by other users' estimates.
        </i>
      </p>
    </FormSection>
    <FormSection title="API key requirements">
      <p>Recommended: Custom key with selections: basic, battlestats, attacks, hof, personalstats.</p>
      <p className="k-quiet">
        <i>Limited and Full keys also work, but Custom is recommended.</i>
      </p>
    </FormSection>
    <FFScouterSettingsExplanation />
    <hr />
    {platform().config.usesLocalGame && (
      <p style={{ textAlign: "center" }}>FFScouter is developed by InesCalloway [2439595]</p>
    )}
    <p style={{ textAlign: "center" }}>
      <FFScouterLink title="FFScouter">Visit the FFScouter website for full details</FFScouterLink>
    </p>
  </>
);

/** Explains the app's two settings that use FFScouter's estimates. */
const FFScouterSettingsExplanation = () => (
  <FormSection title="Zendra Kuvo integration">
    <p>
      <b>Prefer FFScouter battle score</b>
    </p>
    <p className="k-t12">
      When enabled, player cards will show the FFScouter battle score estimate (e.g. ~12.5M) instead of the vague
      estimated range (e.g. 2M-25M) for unspied targets. The same value is used for sorting, filters (Total Stats
      slider), and Smart Score. Disabling this setting clears the local cache.
    </p>
    <p>
      <b>Override old spies</b>
    </p>
    <p className="k-t12">
      When the 'Prefer FFScouter' option is active, a slider lets you choose a spy age threshold (1–12 months). If a
      target's spied stats are older than that threshold and FFScouter has a battle score estimate, the FFS value will
      replace the spied stats on the card. A small clock icon indicates the override. Sorting, filters, and Smart Score
      also use the FFS value in that case. Set to 'Off' to always keep spied stats regardless of age.
    </p>
  </FormSection>
);

/**
 * The full-screen dialog renders this component too, and passes its own props on unchanged.
 */
export default FFScouterInfoPage;
