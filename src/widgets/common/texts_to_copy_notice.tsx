import { type ReactNode, useState } from "react";
import { forgetTextsToCopy, type TextToCopy } from "../../services/texts_to_copy.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FullScreenCover, NoticeWithButton } from "./notice_layouts.tsx";

/** Lets the user copy texts that aren't stored. Opens on request, as an alarm may ring now. */
export function OfferedTexts({ texts }: { texts: readonly TextToCopy[] }) {
  const [isOpen, setIsOpen] = useState(false);
  return isOpen ? (
    <TextsToCopyNotice title="Not stored" texts={texts} buttonText="Done" onClose={forgetTextsToCopy}>
      Copy what you need:
    </TextsToCopyNotice>
  ) : (
    <NoticeWithButton buttonText="Show" onClick={() => setIsOpen(true)}>
      {texts.at(-1)!.reason} What you wrote isn't stored.
    </NoticeWithButton>
  );
}

interface TextsToCopyNoticeProps {
  title: string;
  texts: readonly (Pick<TextToCopy, "text"> & Partial<TextToCopy>)[];
  buttonText: string;
  onClose: () => void;
  children: ReactNode;
}

export function TextsToCopyNotice({ title, texts, buttonText, onClose, children }: TextsToCopyNoticeProps) {
  const [isCopied, setIsCopied] = useState(false);
  const copyTexts = async () => {
    await navigator.clipboard.writeText(texts.map(({ text }) => text).join("\n\n"));
    setIsCopied(true);
  };
  return (
    <FullScreenCover>
      <h1>{title}</h1>
      <p>{children}</p>
      {texts.map(({ name, text, reason }) => (
        <label key={text} className="k-written">
          <b>{name}</b>
          <span>{reason}</span>
          <textarea readOnly rows={4} value={text} />
        </label>
      ))}
      <button type="button" style={{ marginRight: 8 }} onClick={() => unawaited(copyTexts(), "copy")}>
        {isCopied ? "Copied" : "Copy"}
      </button>
      <button type="button" onClick={onClose}>
        {buttonText}
      </button>
    </FullScreenCover>
  );
}
