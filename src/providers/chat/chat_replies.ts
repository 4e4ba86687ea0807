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
  replyText: string;
  /**
   * "typing": the reply's dialog is open, or was when a client ended. "unconfirmed": the chat hasn't confirmed the reply,
   * which may have arrived. "put aside": the user has closed the dialog and knows that the reply isn't sent.
   */
  state: "typing" | "sending" | "unconfirmed" | "put aside";
  /** When the user last sent the reply, in epoch milliseconds; 0 if never. */
  sentAt: number;
}

const isBlank = ({ replyText }: ChatReply) => replyText.trim() === "";
const findReplyDialog = (channelUrl: string) =>
  the("Navigation").dialogs.find(
    ({ name, props }) => name === "ChatReplyDialog" && "channelUrl" in props && props.channelUrl === channelUrl,
  );

/**
 * The user's replies to chat messages, one for each chat. `ChatReplyDialog` shows them. Each is stored as a setting from
 * the first letter until the chat has confirmed it, so that the user can go on writing after a reload or on another
 * device.
 */
export class ChatReplies {
  private _repliesByChannelUrl: Readonly<Record<string, ChatReply>> = {};
  readonly #saver = new ListSaver("chat replies", () =>
    prefs.setChatReplies(
      writeJson(Object.fromEntries(this._typedReplies.map(([channelUrl, reply]) => [channelUrl, { ...reply }]))),
    ),
  );
  readonly #whenLoaded = this._load();

  constructor() {
    makeAutoObservable<this, "_repliesByChannelUrl">(this, { _repliesByChannelUrl: observableRef }, { autoBind: true });
  }
  private async _load() {
    const storedReplies = await parseStoredJsonSavingUnreadable<Record<string, ChatReply>>(
      "chat_replies_unreadable",
      await prefs.getChatReplies(),
    );
    runInAction(() => {
      this._repliesByChannelUrl = storedReplies ?? {};
    });
  }

  getReply(channelUrl: string): ChatReply | undefined {
    return this._repliesByChannelUrl[channelUrl];
  }
  private _setReply(channelUrl: string, reply: ChatReply) {
    this._repliesByChannelUrl = { ...this._repliesByChannelUrl, [channelUrl]: reply };
    unawaited(this.#saver.saveNow(), "chat replies");
  }
  /** Clears the replies from memory after another player has signed in, whose settings are reset. */
  forgetAll() {
    this._repliesByChannelUrl = {};
  }

  private get _typedReplies(): (readonly [channelUrl: string, ChatReply])[] {
    return Object.entries(this._repliesByChannelUrl).filter(([, reply]) => !isBlank(reply));
  }
  /** The replies that wait until the user goes on writing, by the URL of their chat. Empty while nobody is signed in. */
  get unsentReplies(): readonly (readonly [channelUrl: string, ChatReply])[] {
    if (the("UserController").playerId === 0) return [];
    return this._typedReplies.filter(([channelUrl, { state }]) => state !== "sending" && !findReplyDialog(channelUrl));
  }

  /** Opens the dialog for a reply to this message, with what the user has typed in the same chat before. */
  async openReply(channelUrl: string, { notificationId, title, body }: AnsweredMessage) {
    await this.#whenLoaded;
    const { replyText = "", state = "typing", sentAt = 0 } = this.getReply(channelUrl) ?? {};
    const openState = state === "put aside" ? "typing" : state;
    this._setReply(channelUrl, { notificationId, title, body, replyText, state: openState, sentAt });
    const { dialogs, closeDialogById, openDialog } = the("Navigation");
    const openedDialog = findReplyDialog(channelUrl);
    // Opens a dialog anew that another one covers. The user would otherwise type the reply in the wrong chat.
    if (openedDialog && openedDialog !== dialogs.at(-1)) closeDialogById(openedDialog.id);
    await openDialog("ChatReplyDialog", { channelUrl });
    // After a second tap, the dialog is still open.
    if (!findReplyDialog(channelUrl)) this._putAside(channelUrl);
  }
  setReplyText(channelUrl: string, replyText: string) {
    this._setReply(channelUrl, { ...this.getReply(channelUrl)!, replyText, state: "typing" });
  }
  deleteReplyText(channelUrl: string) {
    const deletedReply = this.getReply(channelUrl)!;
    this._setReply(channelUrl, { ...deletedReply, replyText: "" });
    const restoreText = async () => {
      // Keeps a text that the user has typed since, unless the chat has confirmed it.
      await when(() => this.getReply(channelUrl)?.state !== "sending");
      const reply = this.getReply(channelUrl);
      // Another player has signed in.
      if (!reply) return;
      const { replyText, state } = deletedReply;
      const restoredText = reply.replyText ? `${replyText.trimEnd()} ${reply.replyText}` : replyText;
      this._setReply(channelUrl, { ...reply, replyText: restoredText, state });
    };
    const action = { text: "Undo", run: () => unawaited(restoreText, "deleted reply") };
    showToast({ text: "Your reply was deleted", seconds: 6, action });
  }

  /** Sends a reply, and returns whether the chat has confirmed it. */
  async sendReply(channelUrl: string): Promise<boolean> {
    const reply = this.getReply(channelUrl);
    // Ignores a second tap on "Send".
    if (!reply || reply.state === "sending" || isBlank(reply)) return false;
    const sentAt = clock.now();
    this._setReply(channelUrl, { ...reply, state: "sending", sentAt });
    const { sendMessageWithoutToast } = the("SendbirdController");
    return this._handleOutcome(
      channelUrl,
      sendMessageWithoutToast(channelUrl, reply.replyText, reply.notificationId, sentAt),
    );
  }
  private async _handleOutcome(channelUrl: string, outcome: Promise<boolean>): Promise<boolean> {
    const isSamePlayer = createSamePlayerCheck();
    const isConfirmed = await outcome;
    const reply = this.getReply(channelUrl);
    // The outcome is known already if the user has signed out and in again meanwhile, which asks for it a second time.
    if (reply?.state !== "sending" || !isSamePlayer()) return isConfirmed;
    this._setReply(
      channelUrl,
      isConfirmed ? { ...reply, replyText: "", state: "typing" } : { ...reply, state: "unconfirmed" },
    );
    if (isConfirmed) showMessageSentToast();
    else if (!findReplyDialog(channelUrl)) this._showUnconfirmedReply(channelUrl);
    return isConfirmed;
  }

  /** Shows an unconfirmed reply in a toast until the user sends, changes or dismisses it. */
  private _showUnconfirmedReply(channelUrl: string) {
    const reply = this.getReply(channelUrl)!;
    const isUnchanged = () => this.getReply(channelUrl) === reply;
    const closeToast = showUnconfirmedMessageToast(
      reply.replyText,
      () => unawaited(this.sendReply(channelUrl), "reply"),
      () => isUnchanged() && this._setReply(channelUrl, { ...reply, state: "put aside" }),
    );
    void when(() => !isUnchanged(), closeToast);
  }

  /** Keeps a reply for later after its dialog has closed. */
  private _putAside(channelUrl: string) {
    const reply = this.getReply(channelUrl);
    if (!reply || reply.state === "sending" || isBlank(reply)) return;
    this._setReply(channelUrl, { ...reply, state: "put aside" });
    this._offerToGoOnWriting(channelUrl);
  }
  /** Says that a reply is kept, until the user goes on writing, sends or deletes it. */
  private _offerToGoOnWriting(channelUrl: string) {
    const reply = this.getReply(channelUrl)!;
    const closeToast = showToast({
      text: "Your reply is kept as a draft in your notifications",
      subject: "kept reply",
      seconds: 6,
      action: { text: "Go on writing", run: () => unawaited(this.openReply(channelUrl, reply), "reply") },
    });
    void when(() => this.getReply(channelUrl) !== reply, closeToast);
  }

  /**
   * Tells the user about the replies that they were writing or sending when the last client ended. Does nothing while
   * nobody is signed in, as the next one may be another player.
   */
  async showInterruptedReplies() {
    await this.#whenLoaded;
    if (the("UserController").playerId === 0) return;
    const { chat } = platform();
    for (const [channelUrl, { state, sentAt }] of this._typedReplies) {
      if (state === "typing") this._offerToGoOnWriting(channelUrl);
      else if (state === "unconfirmed") this._showUnconfirmedReply(channelUrl);
      else if (state === "sending") {
        const outcome = chat.isMessageConfirmed(sentAt).catch(() => false);
        unawaited(this._handleOutcome(channelUrl, outcome), "reply");
      }
    }
  }
}
