import { profileFields, savedFields } from "../chaining/saved_player.ts";
import { type RecordOf, record } from "../record.ts";

/** A player of the friends list, read from a profile reply or from the stored form. */
export const FriendModel = record({ ...savedFields, ...profileFields });
export type FriendModel = RecordOf<typeof FriendModel>;
