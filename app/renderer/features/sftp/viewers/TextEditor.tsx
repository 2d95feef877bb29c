import { type KeyboardEvent, useCallback, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { keepsEscape } from '../../../kit/layers/escape.ts'
import { FindBar } from './FindBar.tsx'
import { type Match, lineCount } from './text.ts'
import { LINE_HEIGHT, TextSurface } from './TextSurface.tsx'

interface TextEditorProps {
  label: string
  /** The editor takes it once, and owns the text from then on: writing a megabyte back costs a layout. */
  text: string
  lines: number
  onChange: (text: string) => void
  onSave: () => void
}

export function TextEditor({ label, text, lines, onChange, onSave }: TextEditorProps) {
  const [initialText] = useState(text)
  const [isFinding, setFinding] = useState(false)
  const [query, setQuery] = useState('')
  const area = useRef<HTMLTextAreaElement>(null)
  const findField = useRef<HTMLInputElement>(null)

  const fill = useCallback(
    (element: HTMLTextAreaElement) => {
      area.current = element
      element.value = initialText
      element.setSelectionRange(0, 0)
      element.focus()
      return () => {}
    },
    [initialText],
  )

  function openFind(): void {
    flushSync(() => setFinding(true))
    findField.current?.focus()
    findField.current?.select()
  }

  function closeFind(): void {
    setFinding(false)
    area.current?.focus()
  }

  function select({ start, end }: Match): void {
    const element = area.current!
    element.setSelectionRange(start, end)
    element.focus()
    element.scrollTop = (lineCount(text, start) - 1) * LINE_HEIGHT - element.clientHeight / 2
    findField.current?.focus()
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key, shiftKey, altKey } = event
    const hasModifier = event.ctrlKey || event.metaKey
    if (hasModifier && key.toLowerCase() === 's') onSave()
    else if (hasModifier && key.toLowerCase() === 'f') openFind()
    else if (key === 'Escape' && isFinding) closeFind()
    // The one way to insert text that keeps the history of undo.
    else if (key === 'Tab' && !hasModifier && !shiftKey && !altKey && event.target === area.current)
      document.execCommand('insertText', false, '\t')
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
          text={text}
          query={query}
          inputRef={findField}
          onQuery={setQuery}
          onMatch={select}
          onClose={closeFind}
        />
      )}
      <TextSurface ref={fill} aria-label={label} lines={lines} onChange={({ target }) => onChange(target.value)} />
    </div>
  )
}
