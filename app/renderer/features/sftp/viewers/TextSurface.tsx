import { type EditorState, StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

interface TextSurfaceProps {
  label: string
  /** Only the initial state: the editor then holds the text itself. */
  initial: EditorState
  onChange?: (state: EditorState) => void
  viewRef?: RefObject<EditorView | null>
}

/** Plain text with line numbers. If editable, it takes the focus. */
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
    if (!initial.readOnly) view.focus()
    return () => view.destroy()
  }, [label, initial, viewRef])

  return (
    <div
      ref={parent}
      className="min-h-0 flex-1 overflow-hidden rounded-md border border-control font-mono text-sm select-text has-focus-visible:border-primary"
    />
  )
}
