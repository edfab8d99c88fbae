import { HighlightStyle, syntaxHighlighting } from '@codemirror/language'
import { EditorView } from '@codemirror/view'
import { tags } from '@lezer/highlight'

const colours = HighlightStyle.define([
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier, tags.tagName, tags.heading], color: 'var(--code-word)' },
  { tag: [tags.string, tags.regexp, tags.special(tags.string), tags.url, tags.link], color: 'var(--code-text)' },
  {
    tag: [
      tags.function(tags.variableName),
      tags.function(tags.propertyName),
      tags.definition(tags.propertyName),
      tags.typeName,
      tags.className,
      tags.namespace,
      tags.attributeName,
      tags.macroName,
    ],
    color: 'var(--code-name)',
  },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.unit, tags.color], color: 'var(--code-number)' },
  { tag: [tags.comment, tags.meta, tags.processingInstruction], color: 'var(--note, var(--text-3))' },
  { tag: [tags.heading, tags.strong], fontWeight: '600' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: tags.strikethrough, textDecoration: 'line-through' },
])

/** How the editor looks, with a file or with a diff. */
const look = EditorView.theme({
  '&': { height: '100%', background: 'var(--surface)', color: 'var(--text)', fontSize: '13px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-code)', lineHeight: '21px', scrollbarWidth: 'thin' },
  '.cm-content': { padding: '4px 0 40px', caretColor: 'var(--text)' },
  '.cm-line': { padding: '0 16px 0 0' },
  '.cm-cursor': { borderLeftColor: 'var(--text)' },
  '&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground': {
    background: 'color-mix(in srgb, var(--accent) 24%, transparent)',
  },
  '&.cm-focused .cm-matchingBracket': { background: 'var(--accent-soft)' },
  '&.cm-focused .cm-nonmatchingBracket': { background: 'none', color: 'var(--bad)' },
  '.cm-specialChar': { color: 'var(--text-3)' },

  // Opaque, since lines that are scrolled sideways pass under the gutter.
  '.cm-gutters': { border: '0', background: 'var(--surface)', color: 'var(--text-3)' },
  '.cm-gutter .cm-gutterElement': { minWidth: '52px', padding: '0 14px 0 12px', textAlign: 'right' },

  '.cm-panels': { border: '0', background: 'var(--raised)', color: 'var(--text-2)', font: '12px var(--font-ui)' },
  '.cm-panels-bottom': { borderTop: '1px solid var(--line)' },
  '.cm-panel.cm-search': { padding: '8px 40px 8px 12px' },
  '.cm-panel.cm-search label': { display: 'inline-flex', alignItems: 'center', gap: '2px', fontSize: 'inherit' },
  '.cm-textfield, .cm-button': {
    height: '28px',
    border: '1px solid var(--line-strong)',
    borderRadius: 'var(--r1)',
    background: 'none',
    color: 'var(--text)',
    font: 'inherit',
  },
  '.cm-textfield': { background: 'var(--surface)' },
  '.cm-textfield:focus': { outline: '2px solid var(--accent)', outlineOffset: '-1px' },
  '.cm-button': { cursor: 'pointer' },
  '.cm-button:hover': { background: 'var(--sunken)' },
  '.cm-panel.cm-search [name=close]': { top: '6px', right: '10px', color: 'var(--text-3)', fontSize: '18px' },
  '.cm-searchMatch': { background: 'color-mix(in srgb, var(--warn) 24%, transparent)' },
  '.cm-searchMatch.cm-searchMatch-selected': { background: 'color-mix(in srgb, var(--warn) 46%, transparent)' },

  // Comments need more contrast on a coloured background.
  '.added, .deleted': { '--note': 'var(--text-2)' },
  '.added': { background: 'color-mix(in srgb, var(--good) 12%, transparent)' },
  '.deleted': { background: 'color-mix(in srgb, var(--bad) 11%, transparent)' },
  // Padding, since the editor ignores margins when it measures heights.
  '.hunk, .cm-gutter .cm-gutterElement.hunk': {
    padding: '6px 0',
    background: 'var(--sunken) content-box',
    color: 'var(--text-3)',
    fontSize: '12px',
    whiteSpace: 'pre',
  },
})

export const codeTheme = [look, syntaxHighlighting(colours)]
