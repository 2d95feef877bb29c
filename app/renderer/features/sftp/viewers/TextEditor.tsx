import type { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { type KeyboardEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { keepsEscape } from '../../../kit/layers/escape.ts'
import type { Match } from './find.ts'
import { FindBar } from './FindBar.tsx'
import { TextSurface } from './TextSurface.tsx'

interface TextEditorProps {
  label: string
  state: EditorState
  onChange: (state: EditorState) => void
  onSave: () => void
}

export function TextEditor({ label, state, onChange, onSave }: TextEditorProps) {
  const [isFinding, setFinding] = useState(false)
  const [query, setQuery] = useState('')
  const view = useRef<EditorView>(null)
  const findField = useRef<HTMLInputElement>(null)

  function openFind(): void {
    flushSync(() => setFinding(true))
    findField.current?.focus()
    findField.current?.select()
  }

  function closeFind(): void {
    setFinding(false)
    view.current?.focus()
  }

  function select({ start, end }: Match): void {
    view.current?.dispatch({
      selection: { anchor: start, head: end },
      effects: EditorView.scrollIntoView(start, { y: 'center' }),
    })
  }

  function onKeyDown(event: KeyboardEvent): void {
    const command = event.ctrlKey || event.metaKey ? event.key.toLowerCase() : undefined
    if (command === 's') onSave()
    else if (command === 'f') openFind()
    else if (event.key === 'Escape' && isFinding) closeFind()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      data-shortcuts="local"
      {...(isFinding && keepsEscape)}
      className="flex min-h-0 flex-1 flex-col gap-2"
      onKeyDown={onKeyDown}
    >
      {isFinding && (
        <FindBar
          text={state.doc}
          query={query}
          inputRef={findField}
          onQuery={setQuery}
          onMatch={select}
          onClose={closeFind}
        />
      )}
      <TextSurface label={label} initial={state} viewRef={view} onChange={onChange} />
    </div>
  )
}
