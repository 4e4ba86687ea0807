import type { ComponentType } from "react";
import type { ProfilePageState } from "../profile_page_state.ts";

export interface CardProps {
  page: ProfilePageState;
}
export type CardView = ComponentType<CardProps>;

/** What only one card wants to know. Undefined: no answer came, and the last one stays. */
export type Question<T> = (page: ProfilePageState, last: T | null) => Promise<T | null | undefined>;
