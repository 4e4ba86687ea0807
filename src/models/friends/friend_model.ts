import { appAddedFields, savedProfileFields } from "../chaining/saved_player.ts";
import { type RecordOf, record } from "../record.ts";

/** A saved friend, read from the game's profile response or from the settings. */
export const FriendModel = record({ ...appAddedFields, ...savedProfileFields });
export type FriendModel = RecordOf<typeof FriendModel>;
