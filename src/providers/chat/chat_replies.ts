import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { ListSaver } from "../../services/list_saver.ts";
import { prefs } from "../../services/prefs.ts";
import { parseStoredJsonSavingUnreadable } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import { showMessageSentToast, showUnconfirmedMessageToast } from "./sendbird_controller.ts";

/** The chat message that a reply answers, as its notification shows it. */
interface AnsweredMessage {
  notificationId: number;
  title: string;
  body: string;
}

export interface ChatReply extends AnsweredMessage {
  channelUrl: string;
  replyText: string;
  /**
   * Drafts, of which each chat has one at most, are "typing" or "put aside". "typing": the reply's dialog is open, or was
   * when a client ended. "put aside": the user knows that the reply isn't sent.
   *
   * Sent replies are "sending" until the chat answers, or "unconfirmed" if it hasn't confirmed the reply, which may have
   * arrived.
   */
  state: "typing" | "put aside" | "sending" | "unconfirmed";
  /** When the user last sent the reply, in epoch milliseconds; 0 for drafts. */
  sentAt: number;
}

const isBlank = ({ replyText }: ChatReply) => replyText.trim() === "";
const isDraft = ({ state }: ChatReply) => state === "typing" || state === "put aside";
const findReplyDialog = (channelUrl: string) =>
  the("Navigation").dialogs.find(
    ({ name, props }) => name === "ChatReplyDialog" && "channelUrl" in props && props.channelUrl === channelUrl,
  );

/**
 * The user's replies to chat messages: a draft for each chat, which `ChatReplyDialog` shows, and the replies that the
 * chat hasn't confirmed yet. All are stored as a setting from the first letter until they are confirmed, so that the user
 * can go on writing after a reload or on another device.
 */
export class ChatReplies {
  private _replies: readonly ChatReply[] = [];
  readonly #saver = new ListSaver("chat replies", () =>
    prefs.setChatReplies(writeJson(this._replies.filter((one) => !isBlank(one)).map((one) => ({ ...one })))),
  );
  readonly #whenLoaded = this._load();

  constructor() {
    makeAutoObservable<this, "_replies">(this, { _replies: observableRef }, { autoBind: true });
  }
  private async _load() {
    const storedReplies = await parseStoredJsonSavingUnreadable<ChatReply[] | Record<string, ChatReply>>(
      "chat_replies_unreadable",
      await prefs.getChatReplies(),
    );
    runInAction(() => {
      // Earlier versions have stored a single reply for each chat, by the chat's URL.
      this._replies = Array.isArray(storedReplies)
        ? storedReplies
        : Object.entries(storedReplies ?? {}).map(([channelUrl, reply]) => ({ ...reply, channelUrl }));
    });
  }

  getDraft(channelUrl: string): ChatReply | undefined {
    return this._replies.find((one) => one.channelUrl === channelUrl && isDraft(one));
  }
  /** Returns the state of the newest reply that the chat hasn't confirmed. Undefined: there is none. */
  getStateOfSentReply(channelUrl: string): ChatReply["state"] | undefined {
    return this._replies.findLast((one) => one.channelUrl === channelUrl && !isDraft(one))?.state;
  }
  private _setReplies(replies: readonly ChatReply[]) {
    this._replies = replies;
    unawaited(this.#saver.saveNow(), "chat replies");
  }
  private _replaceReply(formerReply: ChatReply, ...replies: ChatReply[]) {
    this._setReplies(this._replies.flatMap((one) => (one === formerReply ? replies : one)));
  }
  /** Replaces the chat's draft, or adds the first one. */
  private _setDraft(draft: ChatReply) {
    const formerDraft = this.getDraft(draft.channelUrl);
    if (formerDraft) this._replaceReply(formerDraft, draft);
    else this._setReplies([...this._replies, draft]);
  }
  /** Clears the replies from memory after another player has signed in, whose settings are reset. */
  forgetAll() {
    this._replies = [];
  }

  /** The drafts that wait until the user goes on writing. Empty while nobody is signed in. */
  get waitingDrafts(): readonly ChatReply[] {
    if (the("UserController").playerId === 0) return [];
    return this._replies.filter((one) => isDraft(one) && !isBlank(one) && !findReplyDialog(one.channelUrl));
  }

  /** Opens the dialog for a reply to this message, with what the user has typed in the same chat before. */
  async openReply(channelUrl: string, { notificationId, title, body }: AnsweredMessage) {
    await this.#whenLoaded;
    const { replyText = "" } = this.getDraft(channelUrl) ?? {};
    this._setDraft({ channelUrl, notificationId, title, body, replyText, state: "typing", sentAt: 0 });
    const { dialogs, closeDialogById, openDialog } = the("Navigation");
    const openedDialog = findReplyDialog(channelUrl);
    // Opens a dialog anew that another one covers. The user would otherwise type the reply in the wrong chat.
    if (openedDialog && openedDialog !== dialogs.at(-1)) closeDialogById(openedDialog.id);
    await openDialog("ChatReplyDialog", { channelUrl });
    const draft = this.getDraft(channelUrl);
    // After a second tap, the dialog is still open.
    if (draft && !findReplyDialog(channelUrl)) this._putAside(draft);
  }
  setReplyText(channelUrl: string, replyText: string) {
    this._setDraft({ ...this.getDraft(channelUrl)!, replyText });
  }
  deleteReplyText(channelUrl: string) {
    const isSamePlayer = createSamePlayerCheck();
    const deletedDraft = this.getDraft(channelUrl)!;
    this.setReplyText(channelUrl, "");
    const action = { text: "Undo", run: () => isSamePlayer() && this._returnToDraft(deletedDraft) };
    showToast({ text: "Your reply was deleted", seconds: 6, action });
  }
  /** Puts a text in front of what the user has typed in the same chat since. */
  private _returnToDraft(reply: ChatReply) {
    const draft = this.getDraft(reply.channelUrl) ?? { ...reply, replyText: "", state: "put aside", sentAt: 0 };
    const replyText = isBlank(draft) ? reply.replyText : `${reply.replyText.trimEnd()} ${draft.replyText}`;
    this._setDraft({ ...draft, replyText });
  }

  /** Sends the chat's draft. The user can write the next one at once. */
  sendDraft(channelUrl: string) {
    const draft = this.getDraft(channelUrl);
    if (!draft || isBlank(draft)) return;
    unawaited(this._sendReply(draft), "reply");
    this._setDraft({ ...draft, replyText: "" });
  }
  private async _sendReply(reply: ChatReply) {
    // Ignores a second tap on "Send again".
    if (!this._replies.includes(reply)) return;
    const sentReply: ChatReply = { ...reply, state: "sending", sentAt: clock.now() };
    this._replaceReply(reply, sentReply);
    const { channelUrl, replyText, notificationId, sentAt } = sentReply;
    const { sendMessageWithoutToast } = the("SendbirdController");
    await this._handleOutcome(sentReply, sendMessageWithoutToast(channelUrl, replyText, notificationId, sentAt));
  }
  private async _handleOutcome(sentReply: ChatReply, outcome: Promise<boolean>) {
    const isSamePlayer = createSamePlayerCheck();
    const isConfirmed = await outcome;
    // The outcome is known already if the user has signed out and in again meanwhile, which asks for it a second time.
    if (!this._replies.includes(sentReply) || !isSamePlayer()) return;
    if (isConfirmed) {
      this._replaceReply(sentReply);
      if (!findReplyDialog(sentReply.channelUrl)) showMessageSentToast();
    } else {
      const unconfirmedReply: ChatReply = { ...sentReply, state: "unconfirmed" };
      this._replaceReply(sentReply, unconfirmedReply);
      this._showUnconfirmedReply(unconfirmedReply);
    }
  }
  /** Shows an unconfirmed reply in a toast until the user sends it again, or dismisses it and so gets a draft. */
  private _showUnconfirmedReply(reply: ChatReply) {
    showUnconfirmedMessageToast(
      reply.replyText,
      () => unawaited(this._sendReply(reply), "reply"),
      () => {
        if (!this._replies.includes(reply)) return;
        this._replaceReply(reply);
        this._returnToDraft(reply);
      },
    );
  }

  /** Keeps a draft for later after its dialog has closed, and says so until the user goes on writing or deletes it. */
  private _putAside(draft: ChatReply) {
    const keptDraft: ChatReply = { ...draft, state: "put aside" };
    this._setDraft(keptDraft);
    if (isBlank(draft)) return;
    const closeToast = showToast({
      text: "Your reply is kept as a draft in your notifications",
      subject: "kept reply",
      seconds: 6,
      action: { text: "Go on writing", run: () => unawaited(this.openReply(draft.channelUrl, draft), "reply") },
    });
    void when(() => !this._replies.includes(keptDraft), closeToast);
  }

  /**
   * Tells the user about the replies that they were writing or sending when the last client ended. Does nothing while
   * nobody is signed in, as the next one may be another player.
   */
  async showInterruptedReplies() {
    await this.#whenLoaded;
    if (the("UserController").playerId === 0) return;
    const { chat } = platform();
    for (const draft of this.waitingDrafts) if (draft.state === "typing") this._putAside(draft);
    for (const reply of this._replies) {
      if (reply.state === "unconfirmed") this._showUnconfirmedReply(reply);
      else if (reply.state === "sending")
        unawaited(
          this._handleOutcome(
            reply,
            chat.isMessageConfirmed(reply.sentAt).catch(() => false),
          ),
          "reply",
        );
    }
  }
}
