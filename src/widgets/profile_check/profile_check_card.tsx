import "./profile_check_card.css";
import { mdiCashMultiple, mdiStore } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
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
      <div className="ck-relations">
        {playerId !== null && <Relations playerId={playerId} profile={profile} isAttack={check.isAttackPage} />}
        {!playerData && (
          <p className="ck-line k-quiet">
            <span className="k-late">
              <span>{profileOrError ? "Faction and company unknown" : "Checking faction and company..."}</span>
            </span>
          </p>
        )}
      </div>
    </section>
  );
});

interface RelationsProps {
  playerId: number;
  /** Null until loaded. */
  profile: OtherProfileKuvo | null;
  isAttack: boolean;
}

const Relations = observer(({ playerId, profile, isAttack }: RelationsProps) => {
  const relations = getRelationsAndBounty(playerId, profile);
  const needsWarning = ({ attackWarning }: Relation) => isAttack && attackWarning !== undefined;
  const warnings = relations.filter(needsWarning);
  return (
    <>
      {warnings.length > 0 && (
        <div className="ck-warnings" role="alert">
          {warnings.map(({ icon, attackWarning }) => (
            <p key={attackWarning} className="ck-line">
              <Icon path={icon} size="s" />
              {attackWarning}
            </p>
          ))}
        </div>
      )}
      {relations
        .filter((relation) => !needsWarning(relation))
        .map(({ icon, tone, text }) => (
          <p key={text} className={`ck-line k-${tone}`}>
            <Icon path={icon} size="s" />
            {text}
          </p>
        ))}
    </>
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
