import Button from "@mui/material/Button";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { ErrorMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { PlayerDetails } from "../../widgets/player_card/player_details.tsx";
import { useResponseAndRetry } from "../../widgets/stats/use_request.ts";

/** Shows an enemy member's full profile, loaded from the game each time. */
const MemberDetailsPage = ({ playerId }: { playerId: number }) => {
  const [player, retryRequest] = useResponseAndRetry(() => ApiCallsV1.getTarget(String(playerId)));
  return (
    <PageFrame title="">
      {player === undefined ? (
        <LoadingMessage />
      ) : player instanceof ApiError || player.playerId !== playerId ? (
        <ErrorMessage text="There was a problem getting this member's profile, please try again later!">
          <Button variant="outlined" onClick={retryRequest}>
            Try again
          </Button>
        </ErrorMessage>
      ) : (
        <PlayerDetails player={player} />
      )}
    </PageFrame>
  );
};
export default MemberDetailsPage;
