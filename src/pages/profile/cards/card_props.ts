import type { ComponentType } from "react";
import type { ProfilePageState } from "../profile_page_state.ts";

export interface CardProps {
  page: ProfilePageState;
}
export type CardComponent = ComponentType<CardProps>;
