import { history, historyKeymap, standardKeymap } from '@codemirror/commands'
import { EditorState, type Extension, StateEffect, StateField, type Text } from '@codemirror/state'
import { EditorView, drawSelection, highlightSpecialChars, keymap, lineNumbers } from '@codemirror/view'
import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

interface TextSurfaceProps {
  label: string
  /** Only the initial state: the editor then holds the text itself. */
  initial: EditorState
  onChange?: (state: EditorState) => void
  viewRef?: RefObject<EditorView | null>
}

/** Plain text with line numbers. */
export function TextSurface({ onChange, viewRef, ...props }: TextSurfaceProps) {
  const [{ label, initial }] = useState(props)
  const parent = useRef<HTMLDivElement>(null)
  const tell = useEffectEvent((state: EditorState) => onChange?.(state))

  useLayoutEffect(() => {
    const effects = StateEffect.appendConfig.of([
      EditorView.contentAttributes.of({ 'aria-label': label, tabindex: '0' }),
      EditorView.updateListener.of(({ docChanged, state }) => docChanged && tell(state)),
    ])
    const view = new EditorView({ state: initial.update({ effects }).state, parent: parent.current! })
    if (viewRef) viewRef.current = view
    return () => view.destroy()
  }, [label, initial, viewRef])

  return (
    <div
      ref={parent}
      className="min-h-0 flex-1 overflow-hidden rounded-md border border-control font-mono text-sm select-text has-focus-visible:border-primary"
    />
  )
}

// A textarea lays out its whole text at every key, and a million lines freeze the window. CodeMirror renders only
// visible lines.

/** The length in UTF-8, updated from the changes so that a key press does not scan the whole text. */
export const byteCount = StateField.define<number>({
  create: (state) => bytesOf(state.doc, state),
  update(count, { changes, startState }) {
    changes.iterChanges((from, to, _newFrom, _newTo, inserted) => {
      count += bytesOf(inserted, startState) - bytesOf(startState.doc.slice(from, to), startState)
    })
    return count
  },
})

export const editableText = (text: string): EditorState =>
  textState(text, [
    ownLineEnds(text),
    byteCount,
    history(),
    keymap.of([{ key: 'Tab', run: insertTab }, ...historyKeymap]),
  ])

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

/**
 * Whoever changes a letter keeps every line end of the file. Where they differ, lines end with "\n", and a "\r" is a
 * character that is shown.
 */
function ownLineEnds(text: string): Extension {
  const end = /(?<!\r)\n/.test(text) ? '\n' : (['\r\n', '\r'].find((other) => text.includes(other)) ?? '\n')
  return [
    EditorState.lineSeparator.of(end),
    EditorView.clipboardInputFilter.of((pasted) => pasted.replace(/\r\n?|\n/g, end)),
  ]
}

const bytesOf = (text: Text, { lineBreak }: EditorState): number =>
  new TextEncoder().encode(text.sliceString(0, text.length, lineBreak)).length
