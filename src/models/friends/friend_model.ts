import { profileFields, refreshFlags, savedFields } from "../chaining/saved_player.ts";
import { type RecordOf, record } from "../record.ts";

/** A player of the friends list, read from a profile reply or from the stored form. */
export const FriendModel = record({ ...savedFields, ...profileFields, ...refreshFlags });
export type FriendModel = RecordOf<typeof FriendModel>;
