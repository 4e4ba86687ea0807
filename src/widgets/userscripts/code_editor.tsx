import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { javascriptLanguage } from "@codemirror/lang-javascript";
import { bracketMatching, HighlightStyle, indentOnInput, syntaxHighlighting } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { EditorState, type Extension } from "@codemirror/state";
import { EditorView, highlightActiveLine, keymap, lineNumbers, placeholder } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { useEffect, useRef } from "react";

interface Props {
  label: string;
  /** What it begins with; later values are not looked at. */
  text: string;
  /** Absent: the text can only be read. */
  onChange?(text: string): void;
}

/** A script's source, with line numbers and colours. It draws only the lines on screen, however many there are. */
export function CodeEditor({ label, text, onChange }: Props) {
  const box = useRef<HTMLDivElement>(null);
  const first = useRef({ label, text, onChange });
  const latest = useRef(onChange);
  latest.current = onChange;

  useEffect(() => {
    const { label, text, onChange } = first.current;
    const own = onChange ? writing(label, (typed) => latest.current?.(typed)) : reading;
    const extensions = [common, EditorView.contentAttributes.of({ "aria-label": label }), own];
    const view = new EditorView({ parent: box.current!, state: EditorState.create({ doc: text, extensions }) });
    // Only the lines on screen stand in the document; whoever asks what the player is writing gets all.
    Object.defineProperty(view.contentDOM, "value", { get: () => view.state.doc.toString() });
    // Escape leaves the editor's search; it is too near to the typed text to close the dialog around it.
    view.dom.addEventListener("keydown", (event) => event.key === "Escape" && event.stopPropagation());
    return () => view.destroy();
  }, []);

  return <div ref={box} className="u-code" />;
}

const colors = HighlightStyle.define([
  { tag: tags.comment, color: "var(--quiet)", fontStyle: "italic" },
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], color: "var(--purple)" },
  { tag: [tags.string, tags.special(tags.string), tags.regexp], color: "var(--green)" },
  { tag: [tags.number, tags.bool, tags.null], color: "var(--amber)" },
  { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: "var(--blue)" },
  { tag: [tags.definition(tags.variableName), tags.className], color: "var(--brown)" },
  { tag: tags.invalid, color: "var(--red)" },
]);

/** Colours are the theme's own, so that a change of theme needs nothing here. */
const look = EditorView.theme({
  "&": { height: "100%", color: "var(--text)", backgroundColor: "var(--card)", fontSize: "0.8125rem" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "ui-monospace, 'Roboto Mono', Menlo, Consolas, monospace", lineHeight: "1.5" },
  ".cm-content": { caretColor: "var(--text)", paddingBottom: "3rem" },
  ".cm-gutters": { color: "var(--quiet)", backgroundColor: "var(--well)", border: "0" },
  ".cm-lineNumbers .cm-gutterElement": { padding: "0 6px 0 8px", minWidth: "1.5rem" },
  "& .cm-activeLine": { backgroundColor: "color-mix(in srgb, var(--steel) 30%, transparent)" },
  "& .cm-placeholder": { color: "var(--quiet)" },
  "&.cm-focused .cm-matchingBracket": { backgroundColor: "var(--steel)" },
  "& .cm-panels": { color: "var(--text)", backgroundColor: "var(--second)", border: "0" },
  "& .cm-textfield": { color: "var(--text)", backgroundColor: "var(--card)", borderColor: "var(--line)" },
  "& .cm-button": { color: "var(--text)", background: "var(--steel)", border: "0", borderRadius: "4px" },
  "& .cm-searchMatch": { backgroundColor: "color-mix(in srgb, var(--orange) 35%, transparent)" },
});

const common: Extension = [
  lineNumbers(),
  EditorView.lineWrapping,
  javascriptLanguage,
  syntaxHighlighting(colors),
  // The browser's own search sees only the lines on screen.
  search({ top: true }),
  keymap.of(searchKeymap),
  look,
];

/** On a phone a tap into text that can't be changed must not bring up the keyboard. */
const reading: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: "0" }),
];

const writing = (label: string, tell: (text: string) => void): Extension => [
  placeholder(label),
  history(),
  indentOnInput(),
  bracketMatching(),
  highlightActiveLine(),
  keymap.of([...defaultKeymap, ...historyKeymap, indentWithTab]),
  EditorView.updateListener.of(({ docChanged, state }) => docChanged && tell(state.doc.toString())),
];
