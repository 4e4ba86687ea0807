/*
 * Shows a short text about the Loot Rangers, with a link to their chat if the configuration has an
 * address for it. The title bar, the button and the link all close the dialog through the same
 * page handle.
 */
import Button from "@mui/material/Button";
import { platform } from "../../platform/platform.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

/** Explains the Loot Rangers, a group of players who attack bosses together. */
export default function LootRangersExplanationDialog() {
  const { close } = usePageHandle();
  const { clientDevice, config } = platform();
  const invitationUrl = config.serviceUrls.loot_rangers_chat;
  // Used for the link and for the plain text that replaces it, so the sentence reads the same with
  // or without an address.
  const joinText = "join the Loot Rangers";
  // Closes the dialog before opening the chat, so the user comes back to the page below it. If the
  // address doesn't pass the check, the dialog still closes and nothing opens.
  const openInvitation = () => {
    close();
    if (invitationUrl && clientDevice.isUrlSafeToOpen(invitationUrl)) clientDevice.openUrlExternally(invitationUrl);
  };
  return (
    <KuvoDialog
      title="Loot Rangers"
      onClose={() => close()}
      actions={<Button onClick={() => close()}>Awesome!</Button>}
    >
      <div style={{ display: "grid", gap: 12, maxHeight: "60vh", overflowY: "auto", fontSize: "0.8125rem" }}>
        <p>
          The Loot Rangers Discord server is a community of Zendra City players who come together to schedule attacks on
          the NPCs.
        </p>
        <p>
          The group works to coordinate attack times that are most likely to be successful, taking into account the time
          zones of Zendra players.
        </p>
        <p>
          For more details,{" "}
          {invitationUrl ? (
            <button
              type="button"
              className="k-tap k-blue"
              style={{ textDecoration: "underline" }}
              onClick={openInvitation}
            >
              {joinText}
            </button>
          ) : (
            joinText
          )}
          !
        </p>
      </div>
    </KuvoDialog>
  );
}
