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
  /** Initial text. Later changes of this prop are ignored. */
  initialText: string;
  /** Absent: the editor is read-only. */
  onChange?(text: string): void;
}

/** Editor for a script's source code. Renders only the visible lines, so that long scripts don't slow it down. */
export function CodeEditor({ label, initialText, onChange }: Props) {
  const containerRef = useRef<HTMLDivElement>(null);
  const initialProps = useRef({ label, initialText, onChange });
  const latestOnChange = useRef(onChange);
  latestOnChange.current = onChange;

  useEffect(() => {
    const { label, initialText: text, onChange } = initialProps.current;
    const modeExtensions = onChange
      ? getEditableEditorExtensions(label, (typed) => latestOnChange.current?.(typed))
      : readOnlyEditorExtensions;
    const extensions = [
      commonEditorExtensions,
      EditorView.contentAttributes.of({ "aria-label": label }),
      modeExtensions,
    ];
    const editor = new EditorView({
      parent: containerRef.current!,
      state: EditorState.create({ doc: text, extensions }),
    });
    // Adds a `value` with the whole text, e.g. to rescue unsaved text before a reload. The document contains only the
    // visible lines.
    Object.defineProperty(editor.contentDOM, "value", { get: () => editor.state.doc.toString() });
    // Keeps Escape, which closes the editor's search, from also closing the surrounding dialog, in which the text would
    // be lost.
    editor.dom.addEventListener("keydown", (event) => event.key === "Escape" && event.stopPropagation());
    return () => editor.destroy();
  }, []);

  return <div ref={containerRef} className="u-code" />;
}

const highlightColors = HighlightStyle.define([
  { tag: tags.comment, color: "var(--quiet)", fontStyle: "italic" },
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier], color: "var(--purple)" },
  { tag: [tags.string, tags.special(tags.string), tags.regexp], color: "var(--green)" },
  { tag: [tags.number, tags.bool, tags.null], color: "var(--amber)" },
  { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: "var(--blue)" },
  { tag: [tags.definition(tags.variableName), tags.className], color: "var(--brown)" },
  { tag: tags.invalid, color: "var(--red)" },
]);

/** Uses the CSS variables of the app's theme, so that the editor follows a change of theme. */
const editorTheme = EditorView.theme({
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

const commonEditorExtensions: Extension = [
  lineNumbers(),
  EditorView.lineWrapping,
  javascriptLanguage,
  syntaxHighlighting(highlightColors),
  // Replaces the browser's search, which would only find text in the visible lines.
  search({ top: true }),
  keymap.of(searchKeymap),
  editorTheme,
];

/** Not editable: phones would otherwise open their keyboard on a tap into read-only text. */
const readOnlyEditorExtensions: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: "0" }),
];

const getEditableEditorExtensions = (label: string, onText: (text: string) => void): Extension => [
  placeholder(label),
  history(),
  indentOnInput(),
  bracketMatching(),
  highlightActiveLine(),
  keymap.of([...defaultKeymap, ...historyKeymap, indentWithTab]),
  EditorView.updateListener.of(({ docChanged, state }) => docChanged && onText(state.doc.toString())),
];
