import { mdiLock } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { noAutoCorrectProps } from "../../common/no_auto_correct.ts";
import { usePageHandle } from "../../common/page_handle.ts";

/** Asks for the user name and password that a website requires. They are used for this session only and not saved. */
export default function HttpAuthenticationDialog({ host, realm }: { host: string; realm: string }) {
  const { close } = usePageHandle<"HttpAuthenticationDialog">();
  const [user, setUser] = useState("");
  const [password, setPassword] = useState("");
  const submitLogin = () => close({ user: user.trim(), password: password.trim() });
  return (
    <KuvoDialog
      badge={{ icon: mdiLock }}
      title="Authentication Required"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button onClick={submitLogin}>Send</Button>
        </>
      }
    >
      <p className="k-quiet k-t12">
        {host} {realm && `(${realm})`}
      </p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          submitLogin();
        }}
      >
        <TextField
          label="User"
          fullWidth
          margin="dense"
          autoComplete="off"
          value={user}
          slotProps={{ htmlInput: noAutoCorrectProps }}
          onChange={(event) => setUser(event.target.value)}
        />
        <TextField
          label="Password"
          type="password"
          fullWidth
          margin="dense"
          autoComplete="off"
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        <button type="submit" hidden />
      </form>
    </KuvoDialog>
  );
}
