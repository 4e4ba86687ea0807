import "./profile_check_card.css";
import { mdiCashMultiple, mdiStore } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type CSSProperties, useState } from "react";
import { the } from "../../config/registry.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { Icon } from "../common/icon.tsx";
import { KeepHeightWhileLoading } from "../common/keep_height_while_loading.tsx";
import { LoadingSkeleton } from "../common/status_messages.tsx";
import { ProfileCheckNotes } from "./profile_check_notes.tsx";
import type { ProfileCheckState } from "./profile_check_state.ts";
import { getRelationsAndBounty, type Relation } from "./relations.ts";
import { StrengthAndOnlineStatusRow } from "./strength_row.tsx";

/** Height of the card for most players, for whom it has two rows. */
const usualCardHeight = "5rem";

/**
 * Card above a profile or attack page, with the player's strength and their relation to the user. Each line appears as
 * soon as its own data is known, warnings first of all. All lines have their place from the start, so that the web page
 * below never moves.
 */
export const ProfileCheckCard = observer(
  ({ check }: { check: ProfileCheckState }) =>
    check.isEnabledForWebPage && (
      <KeepHeightWhileLoading initialHeight={usualCardHeight}>
        {check.playerId !== null && <ProfileCheckCardContent check={check} />}
      </KeepHeightWhileLoading>
    ),
);

const ProfileCheckCardContent = observer(({ check }: { check: ProfileCheckState }) => {
  const { profileOrError, confirmedPlayerId: playerId } = check;
  const playerData = profileOrError instanceof ApiError ? null : profileOrError;
  const profile = playerData?.profile ?? null;
  return (
    <section className="ck" aria-label={profile ? `About ${profile.name}` : undefined}>
      {playerData && <StrengthAndOnlineStatusRow playerData={playerData} />}
      {profileOrError instanceof ApiError && (
        <p className="ck-first ck-failed" role="alert">
          <span className="k-grow k-clamp">Error contacting API ({profileOrError.zendraErrorDetails})</span>
          <Button onClick={check.clearAndReloadProfile}>Try again</Button>
        </p>
      )}
      {!profileOrError && (
        <div className="ck-first k-late">
          <div className="k-grow">
            <LoadingSkeleton rows={1} />
          </div>
        </div>
      )}
      {the("SettingsProvider").extraPlayerNetworth && <NetworthAndBazaarValueRow profile={profile} />}
      {playerId !== null && platform().config.developerIds.includes(playerId) && (
        <p className="ck-line k-pink">
          <img src="/images/icon.svg" alt="" width={16} height={16} />
          Hi! Thank you for using Zendra Kuvo!
        </p>
      )}
      {playerId !== null && <ProfileCheckNotes playerId={playerId} name={profile?.name ?? null} />}
      <Relations
        key={playerId}
        playerId={playerId}
        profile={profile}
        isAttack={check.isAttackPage}
        hasFailed={profileOrError instanceof ApiError}
      />
    </section>
  );
});

interface RelationsProps {
  /** Null until known. */
  playerId: number | null;
  /** Null until loaded. */
  profile: OtherProfileKuvo | null;
  isAttack: boolean;
  hasFailed: boolean;
}

const hasAttackWarning = ({ attackWarning }: Relation) => attackWarning !== undefined;

/**
 * Shows what a player is to the user, and below it the player's bounty. Long texts end in an ellipsis, so that both are
 * always visible. A tap shows them whole.
 */
const Relations = observer(({ playerId, profile, isAttack, hasFailed }: RelationsProps) => {
  const [isExpanded, setExpanded] = useState(false);
  const allRelations = playerId === null ? [] : getRelationsAndBounty(playerId, profile);
  const relations = allRelations.filter(hasAttackWarning);
  const bountyOrGreeting = allRelations.filter((relation) => !hasAttackWarning(relation));
  const hasOtherLine = !profile || bountyOrGreeting.length > 0;
  const lineLimit = { "--lines": isExpanded ? "none" : hasOtherLine && relations.length > 0 ? 1 : 2 } as CSSProperties;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: screen readers read the whole text anyway
    // biome-ignore lint/a11y/noStaticElementInteractions: see above
    <div className="ck-relations" data-expanded={isExpanded || undefined} onClick={() => setExpanded(!isExpanded)}>
      {relations.length > 0 && (
        <p className={isAttack ? "ck-warnings" : undefined} role={isAttack ? "alert" : undefined}>
          <span className="k-clamp" style={lineLimit}>
            {relations.map(({ icon, tone, text, attackWarning }) => (
              <span key={text} className={isAttack ? undefined : `k-${tone}`}>
                <Icon path={icon} size="s" />
                {isAttack ? attackWarning : text}
              </span>
            ))}
          </span>
        </p>
      )}
      {bountyOrGreeting.length > 0 && (
        <p className="k-clamp" style={lineLimit}>
          {bountyOrGreeting.map(({ icon, tone, text }) => (
            <span key={text} className={`k-${tone}`}>
              <Icon path={icon} size="s" />
              {text}
            </span>
          ))}
        </p>
      )}
      {!profile && (
        <p className="k-quiet k-late">
          <span>{hasFailed ? "Faction and company unknown" : "Checking faction and company..."}</span>
        </p>
      )}
    </div>
  );
});

/** Shows only the icon until the profile is loaded. */
function NetworthAndBazaarValueRow({ profile }: { profile: OtherProfileKuvo | null }) {
  const bazaarValue = (profile?.bazaar ?? []).reduce(
    (sum, { quantity, marketPrice }) => sum + quantity * marketPrice,
    0,
  );
  return (
    <p className="ck-line">
      <Icon path={mdiCashMultiple} size="s" className="k-green" accessibleName="Networth" />
      {profile && formatBigNumbers(profile.personalStats?.networth ?? 0)}
      {bazaarValue > 0 && (
        <>
          <Icon path={mdiStore} size="s" className="k-green ck-bazaar" accessibleName="Bazaar" />
          {formatBigNumbers(bazaarValue)}
        </>
      )}
    </p>
  );
}
