import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { bracketMatching, indentOnInput, indentUnit, LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'
import { search, searchKeymap } from '@codemirror/search'
import { EditorState, type Extension, StateEffect, Text, type TransactionSpec } from '@codemirror/state'
import { drawSelection, EditorView, highlightSpecialChars, keymap } from '@codemirror/view'
import { t } from '../../kernel/language'
import { codeTheme } from './code-theme'

/** A text with its history and selection, on the page or not. */
export interface CodeEditor {
  state: EditorState
  /** Absent while the editor isn't on the page. */
  view?: EditorView
  /** Puts the editor into an element, and takes it out when that goes: `<div ${ref(editor.place)}>`. */
  place(host?: Element): void
}

/** Translations for the editor's own search panel. */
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

/** Changes an editor, on the page or not. */
export const edit = (editor: CodeEditor, change: TransactionSpec) => {
  if (editor.view) editor.view.dispatch(change)
  else editor.state = editor.state.update(change).state
}

/** Adds syntax highlighting, by the name of the file. The parser of a language is loaded when it is first needed. */
const addLanguage = async (editor: CodeEditor, name: string) => {
  const support = await LanguageDescription.matchFilename(languages, name)?.load()
  if (support) edit(editor, { effects: StateEffect.appendConfig.of(support) })
}

/** Makes an editor with the lines of a file. */
export const newCodeEditor = (name: string, lines: string[], extensions: Extension): CodeEditor => {
  let scrollPosition: StateEffect<unknown> | undefined
  const editor: CodeEditor = {
    state: EditorState.create({
      doc: Text.of(lines),
      extensions: [
        // Before the other listeners, which read `editor.state`.
        EditorView.updateListener.of(({ state }) => {
          editor.state = state
        }),
        codeTheme,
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
        // The page's security policy only allows the editor's styles in a shadow root. The element may have one already.
        const parent = host.shadowRoot ?? host.attachShadow({ mode: 'open' })
        editor.view = new EditorView({ state: editor.state, parent, scrollTo: scrollPosition })
      } else if (editor.view) {
        scrollPosition = editor.view.scrollSnapshot()
        editor.view.destroy()
        editor.view = undefined
      }
    },
  }
  void addLanguage(editor, name)
  return editor
}

/** Says how to leave the editor with the keyboard, since Tab indents the text. */
export const EXIT_HINT = 'Tab recua a linha. Para sair do editor: Esc, depois Tab.'

/** The indentation that the text already uses. */
const indentOf = (lines: string[]) => lines.find(line => /^(\t| {2,8})\S/.test(line))?.match(/^\s+/)?.[0] ?? '  '

/** Extensions for a text that can be edited. */
export const editingExtensions = (lines: string[]): Extension => [
  history(),
  indentOnInput(),
  bracketMatching(),
  indentUnit.of(indentOf(lines)),
  keymap.of([...historyKeymap, indentWithTab]),
  EditorView.contentAttributes.of({ 'aria-description': t(EXIT_HINT) }),
]

/** Extensions for a read-only text. It can still get the focus, so that the keyboard can search and scroll it. */
export const readOnlyExtensions: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: '0' }),
]
