import { history, historyKeymap, standardKeymap } from '@codemirror/commands'
import { EditorState, type Extension, StateField, type Text } from '@codemirror/state'
import { EditorView, drawSelection, highlightSpecialChars, keymap, lineNumbers } from '@codemirror/view'

// A textarea lays out its whole text at every key, and a million lines freeze the window. CodeMirror renders only
// visible lines.

/** The length in UTF-8, updated from the changes so that a key press does not scan the whole text. */
export const byteCount = StateField.define<number>({
  create: ({ doc }) => bytesOf(doc),
  update(count, { changes, startState }) {
    changes.iterChanges((from, to, _newFrom, _newTo, inserted) => {
      count += bytesOf(inserted) - bytesOf(startState.doc.slice(from, to))
    })
    return count
  },
})

export const editableText = (text: string): EditorState =>
  textState(text, [byteCount, history(), keymap.of([{ key: 'Tab', run: insertTab }, ...historyKeymap])])

export const readOnlyText = (text: string): EditorState => textState(text, EditorState.readOnly.of(true))

const look = EditorView.theme({
  '&': { height: '100%' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'inherit', lineHeight: '1.25rem' },
  '.cm-content': { padding: '0.5rem 0' },
  '.cm-line': { padding: '0 0.75rem' },
  '.cm-cursor': { borderLeftColor: 'var(--velmarch-fg)' },
  '.cm-gutters': { border: 'none', background: 'var(--velmarch-surface-hover)', color: 'var(--velmarch-muted)' },
  '.cm-lineNumbers .cm-gutterElement': { padding: '0 0.625rem' },
  '.cm-specialChar': { color: 'var(--velmarch-danger)' },
  // Also while the find field has the focus, because the selection marks the match.
  '.cm-selectionBackground': { background: 'color-mix(in srgb, var(--velmarch-accent) 30%, transparent) !important' },
})

function textState(doc: string, own: Extension): EditorState {
  return EditorState.create({
    doc,
    extensions: [own, lineNumbers(), drawSelection(), highlightSpecialChars(), keymap.of(standardKeymap), look],
  })
}

function insertTab(view: EditorView): boolean {
  view.dispatch(view.state.replaceSelection('\t'), { scrollIntoView: true, userEvent: 'input' })
  return true
}

const bytesOf = (text: Text): number => new TextEncoder().encode(text.toString()).length
