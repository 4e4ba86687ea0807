import { named, type Subject } from "../subject.ts";
import { dollars } from "../texts.ts";

declare module "../state.ts" {
  interface Player {
    bounty: { amount: number; reason: string } | null;
  }
}

export const bounties: Subject = {
  player: {
    bounty: named(
      () => ({ TobiasFenn: { amount: 250_000, reason: "Ate my sandwich" } }),
      () => null,
    ),
  },
  icons(_, { bounty }) {
    if (!bounty) return [];
    const description = `On this person's head for ${dollars(bounty.amount)} : "${bounty.reason}"`;
    return [{ id: 13, title: "Bounty", description }];
  },
};
