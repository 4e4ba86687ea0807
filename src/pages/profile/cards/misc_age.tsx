import { observer } from "mobx-react-lite";
import { CardProblem, Ghost } from "../../../widgets/common/states.tsx";
import type { CardProps } from "./card_props.ts";

/** In the place of figures that change slowly, until the game tells them. */
export const MiscPending = observer(({ page: { miscError }, rows }: CardProps & { rows?: number }) =>
  miscError ? <CardProblem text={`Error: ${miscError.zendraErrorDetails}`} /> : <Ghost rows={rows} />,
);

/** Above those that the game has told, once it tells no newer ones. */
export const MiscAge = observer(({ page: { miscError, miscAt, timeText } }: CardProps) =>
  miscError ? (
    <CardProblem text={`As of ${timeText(new Date(miscAt))}. Error: ${miscError.zendraErrorDetails}`} />
  ) : null,
);
