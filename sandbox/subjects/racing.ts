/*
 * Shows a player's current race as a status icon and offers a form for custom races. The icon is
 * derived from the stored start and end times on each call, so it moves from waiting to racing to
 * finished without any update of the state. The form answers with a text and doesn't touch the
 * stored race.
 */
import { html } from "../site/html.ts";
import { drawButton, drawPostForm } from "../site/page.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { formatIconDuration } from "../texts.ts";
import { minuteSeconds } from "../times.ts";

declare module "../state.ts" {
  interface Player {
    /**
     * Start and end in epoch seconds, with `starts` before `ends`; null without a race.
     */
    race: { track: string; starts: number; ends: number; place: number } | null;
  }
}

const drawCustomRaceForm = () =>
  drawPostForm(html`<h5>Start a custom race</h5>
    <p><label>Title <input name="title" maxlength="40"></label></p>
    <p><label>Track <select name="track"><option>Harbour</option><option>Old Town</option><option>Lighthouse Road</option></select></label></p>
    <p><label>Laps <input name="laps" type="number" min="1" max="100" value="5"></label></p>
    <p>${drawButton("Start", "do", "race")}</p>`);

export const racingSubject: Subject = {
  initialPlayerValueGetters: {
    race: createInitialValueGetterByOwnerName(
      (now) => ({
        MaraQuill: { track: "Harbour Run", starts: now + 12 * minuteSeconds, ends: now + 21 * minuteSeconds, place: 3 },
      }),
      () => null,
    ),
  },
  // The checks rely on their order: the end is compared only after the start has passed. A race
  // from 12 to 21 minutes ahead shows waiting for 12 minutes, then racing for 9, then the place.
  // That last icon has no `until` and stays while `race` is set.
  getPlayerStatusIcons(world, { race }, isOwnPlayer) {
    if (!isOwnPlayer || !race) return [];
    const { starts, ends, place, track } = race;
    const now = world.nowSeconds();
    const racing = (description: string, until: number) => [{ id: 17, title: "Racing", description, until }];
    if (starts > now) return racing(`Waiting for a race to start - ${formatIconDuration(starts - now)}`, starts);
    if (ends > now) return racing(`Currently racing - ${formatIconDuration(ends - now)}`, ends);
    return [{ id: 18, title: "Racing", description: `You finished number ${place} in the ${track} race` }];
  },
  pages: [
    {
      path: "page.php",
      queryPatterns: { sid: /^racing$/ },
      title: "Race Track",
      draw: drawCustomRaceForm,
      // An empty title field is sent as empty text, so `||` is needed to fall back to "Your race".
      handleForm: (_, sentForm) => `"${sentForm.get("title") || "Your race"}" waits for drivers.`,
    },
    {
      path: "loader.php",
      queryPatterns: { sid: /^racing$/ },
      title: "Race Track",
      draw: () => html`<p>Please use the new endpoints instead (page.php).</p>`,
    },
  ],
};
