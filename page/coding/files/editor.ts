import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { bracketMatching, indentOnInput, indentUnit, LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { search, searchKeymap } from '@codemirror/search'
import { EditorState, type Extension, StateEffect, Text, type TransactionSpec } from '@codemirror/state'
import { drawSelection, EditorView, highlightSpecialChars, keymap } from '@codemirror/view'
import { t } from '../../kernel/language'
import { clothes } from './clothes'

/** A text with its history and selection, whether it shows or not. */
export interface CodeEditor {
  state: EditorState
  /** While it stands on the page. */
  view?: EditorView
  /** Shows it in an element, for as long as that is there: `<div ${ref(editor.place)}>`. */
  place(host?: Element): void
}

/** What the editor's own parts say. */
const phrases = () => ({
  Find: t('Buscar'),
  Replace: t('Substituir por'),
  next: t('próximo'),
  previous: t('anterior'),
  all: t('todos'),
  'match case': t('maiúsculas'),
  regexp: t('expressão regular'),
  'by word': t('palavra inteira'),
  replace: t('substituir'),
  'replace all': t('substituir todos'),
  close: t('Fechar'),
  'current match': t('resultado atual'),
  'on line': t('na linha'),
  'replaced match on line $': t('substituído na linha $'),
  'replaced $ matches': t('$ substituições'),
})

/** Changes it, on the page or not. */
export const edit = (editor: CodeEditor, change: TransactionSpec) => {
  if (editor.view) editor.view.dispatch(change)
  else editor.state = editor.state.update(change).state
}

/** Colours the text as what its file's name says. The parser of a language comes when it is needed. */
const speak = async (editor: CodeEditor, name: string) => {
  const support = await LanguageDescription.matchFilename(languages, name)?.load()
  if (support) edit(editor, { effects: StateEffect.appendConfig.of(support) })
}

/** Shows lines of a file in the clothes of code. */
export const newCodeEditor = (name: string, lines: string[], extensions: Extension): CodeEditor => {
  let scrolled: StateEffect<unknown> | undefined
  const editor: CodeEditor = {
    state: EditorState.create({
      doc: Text.of(lines),
      extensions: [
        // This listener comes first: the others ask the editor for its text.
        EditorView.updateListener.of(({ state }) => {
          editor.state = state
        }),
        clothes,
        extensions,
        highlightSpecialChars(),
        drawSelection(),
        search(),
        keymap.of([...searchKeymap, ...defaultKeymap]),
        EditorState.phrases.of(phrases()),
        EditorView.contentAttributes.of({ 'aria-label': name }),
        /\.(md|markdown|txt)$/i.test(name) ? EditorView.lineWrapping : [],
      ],
    }),
    place(host) {
      if (host) {
        // The page's policy lets styles come in only here. Another editor may have stood in the element before.
        const parent = host.shadowRoot ?? host.attachShadow({ mode: 'open' })
        editor.view = new EditorView({ state: editor.state, parent, scrollTo: scrolled })
      } else if (editor.view) {
        scrolled = editor.view.scrollSnapshot()
        editor.view.destroy()
        editor.view = undefined
      }
    },
  }
  void speak(editor, name)
  return editor
}

/** The editor keeps the Tab key to itself. */
export const WAY_OUT = 'Tab recua a linha. Para sair do editor: Esc, depois Tab.'

/** How the text itself is indented. */
const indentOf = (lines: string[]) => lines.find(line => /^(\t| {2,8})\S/.test(line))?.match(/^\s+/)?.[0] ?? '  '

/** What makes a text one to write in. */
export const writable = (lines: string[]): Extension => [
  history(),
  indentOnInput(),
  bracketMatching(),
  indentUnit.of(indentOf(lines)),
  keymap.of([...historyKeymap, indentWithTab]),
  EditorView.contentAttributes.of({ 'aria-description': t(WAY_OUT) }),
]

/** What makes it one to read only. It still takes the focus, to be searched and scrolled with the keyboard. */
export const readable: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: '0' }),
]
