import { mdiLock } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { asTyped } from "../../common/as_typed.ts";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { useOpenPage } from "../../common/open_page.ts";

/** A site wants a login. It is used for this session and stored nowhere. */
export default function HttpAuthenticationDialog({ host, realm }: { host: string; realm: string }) {
  const { close } = useOpenPage<"HttpAuthenticationDialog">();
  const [user, setUser] = useState("");
  const [password, setPassword] = useState("");
  const send = () => close({ user: user.trim(), password: password.trim() });
  return (
    <KuvoDialog
      badge={{ path: mdiLock }}
      title="Authentication Required"
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button onClick={send}>Send</Button>
        </>
      }
    >
      <p className="k-quiet k-t12">
        {host} {realm && `(${realm})`}
      </p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <TextField
          label="User"
          fullWidth
          margin="dense"
          autoComplete="off"
          value={user}
          slotProps={{ htmlInput: asTyped }}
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
