/*
 * Draws one award as a card: a head with name and buttons, the description, the progress, and a
 * foot with group and circulation. How far the award has been achieved decides the look: from 1
 * on, the card is styled as done and loses its pin button. Longer details stay off the card and
 * appear as a toast on a tap.
 */
import { mdiInformationOutline, mdiMedal, mdiNumeric2Circle, mdiNumeric3Circle, mdiTrophyOutline } from "@mdi/js";
import type { Award } from "../../models/awards/award.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { AwardProgressAndDate, showInfoToast } from "./award_progress.tsx";
import { PinButton } from "./pin_button.tsx";

/**
 * The keys have to match the award's possible highlight reasons, because the card looks up icon
 * and text by them.
 */
const iconAndTextByHighlightReason = {
  next: [mdiTrophyOutline, "Next crime to do!"],
  triple: [mdiNumeric3Circle, "Triple merit!"],
  double: [mdiNumeric2Circle, "Double merit!"],
} as const;

/** Card of an honor or medal with its progress and rarity. */
export function AwardCard({ award }: { award: Award }) {
  const { name, group, description, isMedal, achieve, highlightReason, circulation, rarity, rScore } = award;
  // Without a reason the empty array leaves both names undefined, and the highlight button is left
  // out.
  const [highlightIcon, highlightText] = highlightReason ? iconAndTextByHighlightReason[highlightReason] : [];
  // The score keeps four decimals, so 0.5 reads "0.5000%". The doubled line breaks put an empty
  // line between the parts.
  const rarityText = `Circulation: ${formatInteger(circulation)}\n\nRarity: ${rarity}\n\nScore: ${rScore.toFixed(4)}%`;
  return (
    <article className={`k-opening aw-card${achieve >= 1 ? " aw-done" : ""}`} aria-label={name}>
      <div className="aw-head">
        {isMedal && <Icon path={mdiMedal} />}
        <h3 className={isMedal ? "k-cut" : "aw-honor k-cut"}>{name}</h3>
        <span className="k-grow" />
        {highlightIcon && highlightText && (
          <IconButton
            icon={highlightIcon}
            label={`${highlightText} ${name}`}
            onTap={() => showInfoToast(highlightText)}
          />
        )}
        {achieve < 1 && <PinButton award={award} />}
      </div>
      <p className="aw-quiet">
        <i>{description}</i>
      </p>
      <AwardProgressAndDate award={award} />
      <p className="aw-foot">
        <small>{group.toUpperCase()}</small>
        <span>
          Circulation: <b>{formatInteger(circulation)}</b>
          <IconButton
            isSmall
            icon={mdiInformationOutline}
            label={`Rarity of ${name}`}
            onTap={() => showInfoToast(rarityText)}
          />
        </span>
      </p>
    </article>
  );
}
