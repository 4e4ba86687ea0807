import "./profile_check_card.css";
import { mdiCashMultiple, mdiStore } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { platform } from "../../platform/platform.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ProfileWithSummary } from "../../providers/strength/profile_cache.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { Icon } from "../common/icon.tsx";
import { KeepHeightWhileLoading } from "../common/keep_height_while_loading.tsx";
import { ProfileCheckNotes } from "./profile_check_notes.tsx";
import type { ProfileCheckState } from "./profile_check_state.ts";
import { getRelationsAndBounty, type Relation } from "./relations.ts";
import { StrengthAndOnlineStatusRow } from "./strength_row.tsx";

/**
 * Card above a profile or attack page, with the player's strength and their relation to the user. Appears once all its
 * data is loaded. When the user goes on to another player's page, the card keeps its height while loading, so that the
 * web page below doesn't move.
 */
export const ProfileCheckCard = observer(({ check }: { check: ProfileCheckState }) => {
  const { isEnabledForWebPage, profileOrError, isAttackPage } = check;
  if (!isEnabledForWebPage) return null;
  return (
    <KeepHeightWhileLoading>
      {profileOrError instanceof ApiError ? (
        <p className="ck-first ck-failed" role="alert">
          <span className="k-grow">Error contacting API ({profileOrError.zendraErrorDetails})</span>
          <Button onClick={check.clearAndReloadProfile}>Try again</Button>
        </p>
      ) : (
        profileOrError && <ProfileCheckCardContent playerData={profileOrError} isAttack={isAttackPage} />
      )}
    </KeepHeightWhileLoading>
  );
});

const ProfileCheckCardContent = observer(
  ({ playerData, isAttack }: { playerData: ProfileWithSummary; isAttack: boolean }) => {
    const { profile } = playerData;
    const relations = getRelationsAndBounty(profile);
    const needsWarning = ({ attackWarning }: Relation) => isAttack && attackWarning !== undefined;
    const warnings = relations.filter(needsWarning);
    return (
      <section aria-label={`About ${profile.name}`}>
        <StrengthAndOnlineStatusRow playerData={playerData} />
        <ProfileCheckNotes playerId={profile.playerId} name={profile.name} />
        {the("SettingsProvider").extraPlayerNetworth && <NetworthAndBazaarValueRow profile={profile} />}
        {platform().config.developerIds.includes(profile.playerId) && (
          <p className="ck-line k-pink">
            <img src="/images/icon.svg" alt="" width={16} height={16} />
            Hi! Thank you for using Zendra Kuvo!
          </p>
        )}
        {relations
          .filter((relation) => !needsWarning(relation))
          .map(({ icon, tone, text }) => (
            <p key={text} className={`ck-line k-${tone}`}>
              <Icon path={icon} size="s" />
              {text}
            </p>
          ))}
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
      </section>
    );
  },
);

function NetworthAndBazaarValueRow({ profile: { personalStats, bazaar } }: { profile: OtherProfileKuvo }) {
  const bazaarValue = (bazaar ?? []).reduce((sum, { quantity, marketPrice }) => sum + quantity * marketPrice, 0);
  return (
    <p className="ck-line">
      <Icon path={mdiCashMultiple} size="s" className="k-green" accessibleName="Networth" />
      {formatBigNumbers(personalStats?.networth ?? 0)}
      {bazaarValue > 0 && (
        <>
          <Icon path={mdiStore} size="s" className="k-green ck-bazaar" accessibleName="Bazaar" />
          {formatBigNumbers(bazaarValue)}
        </>
      )}
    </p>
  );
}
