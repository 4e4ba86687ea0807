/*
 * Shows one service's description with its links and price, and passes the user's request on to
 * `requestReviveAndShowOutcome`. That function does the checks, sends the request and shows the
 * toasts, while the component contributes the price it displayed and a way to ask whether the user
 * has cancelled. Whether a request is pending lives outside the component, so a dialog opened
 * again still knows of an unanswered one.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type ReactNode, useRef, useState } from "react";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { platform } from "../../platform/platform.ts";
import { getReviveServiceLabel, type ReviveServiceId } from "../../services/external/revive_services.ts";
import { getGameUrl, openLink } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { useLongPress } from "../common/use_long_press.ts";
import { getRevivePrice, isReviveRequestPending, requestReviveAndShowOutcome } from "./revive_requests.ts";
import { reviveServiceIconsAndTexts } from "./revive_texts.ts";

interface Props {
  service: ReviveServiceId;
  /** Null: loaded from the game when the user taps "Medic!". */
  profile: OwnProfileExtended | null;
}

/** Describes a revive service and its price. The user can request a revive here. */
const ReviveDialog = observer(({ service, profile }: Props) => {
  const { close } = usePageHandle();
  // Read once, when the dialog opens, so the price in the text and the price sent with the request
  // stay the same even if the setting changes meanwhile.
  const [price] = useState(() => getRevivePrice(service));
  // A ref, not state: the running request asks for the value after an await, when a state variable
  // captured by its closure would still hold the old value.
  const isCancelledRef = useRef(false);
  const cancelAndClose = () => {
    isCancelledRef.current = true;
    close();
  };
  // A service without a forum thread gets an empty path, which stays unused as long as its
  // description has no "{forum}".
  const { icon, description, forumPath = "" } = reviveServiceIconsAndTexts[service];
  // For the service "nuke" the key is "revive_nuke_chat". Without a configured URL, "Discord
  // server" is shown as plain text instead of a link.
  const chatUrl = platform().config.serviceUrls[`revive_${service}_chat`] ?? "";
  // Reads a MobX set, so the observer renders again when the request starts or ends: the button is
  // disabled and the notice appears meanwhile.
  const isRequestPending = isReviveRequestPending(service);

  const requestReviveAndClose = async () => {
    await requestReviveAndShowOutcome({
      serviceId: service,
      profile,
      price,
      isCancelled: () => isCancelledRef.current,
    });
    // Reached once the request is sent or given up, not when the service answers.
    close();
  };
  const openForumThread = (tap: "short" | "long") => {
    close();
    openLink(getGameUrl(forumPath), tap);
  };
  const openChat = () => {
    const { clientDevice } = platform();
    if (clientDevice.isUrlSafeToOpen(chatUrl)) clientDevice.openUrlExternally(chatUrl);
  };
  // Keys are the names between braces in the description. Splitting with a capture group puts
  // these names at odd indexes: "costs {price}." becomes "costs ", "price", ".", and index 1 is
  // looked up here. A name without an entry would show nothing.
  const contentByPlaceholder: Record<string, ReactNode> = {
    forum: (
      <TextLink onTap={() => openForumThread("short")} onLongPress={() => openForumThread("long")}>
        forum thread
      </TextLink>
    ),
    chat: chatUrl ? <TextLink onTap={openChat}>Discord server</TextLink> : "Discord server",
    price,
  };
  return (
    <KuvoDialog
      onClose={close}
      onCancel={cancelAndClose}
      closesOnOutsideTap={false}
      badge={{ icon, color: "var(--red)" }}
      title={`REQUEST A REVIVE FROM ${getReviveServiceLabel(service).toUpperCase()}`}
      actions={
        <>
          <Button disabled={isRequestPending} onClick={() => unawaited(requestReviveAndClose(), "revive")}>
            Medic!
          </Button>
          <Button onClick={cancelAndClose}>Cancel</Button>
        </>
      }
    >
      <p style={{ whiteSpace: "pre-line" }}>
        {description.split(/\{(\w+)\}/).map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text never change their order
          <span key={index}>{index % 2 === 0 ? part : contentByPlaceholder[part]}</span>
        ))}
      </p>
      {isRequestPending && (
        <p className="k-orange" role="status" style={{ marginTop: 12 }}>
          Your request is on its way. The answer will show here below.
        </p>
      )}
    </KuvoDialog>
  );
});

function TextLink({ onTap, onLongPress, children }: { onTap(): void; onLongPress?(): void; children: string }) {
  // Called even without `onLongPress`, as for the chat link, because React needs the same hooks in
  // each render.
  const longPressHandlers = useLongPress(onLongPress);
  return (
    <button
      type="button"
      className="k-tap k-hit k-blue"
      style={{ fontWeight: 700 }}
      onClick={onTap}
      {...longPressHandlers}
    >
      {children}
    </button>
  );
}

export default ReviveDialog;
