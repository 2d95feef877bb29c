/*
 * Shows an editable text with an optional find bar above it, and handles the save, find and Escape
 * keys for both. TextSurface takes the state once at mount and reports later edits through
 * onChange; the newest state comes back as a prop, and the find bar searches its document. A
 * chosen match goes from the bar to select(), which acts on the live view through the shared ref.
 * Opening and closing the bar also moves the focus between field and text.
 */
import type { EditorState, Text } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { type KeyboardEvent, type Ref, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { commandLetter, isComposing } from '../../../commands/accelerators.ts'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { ArrowUpIcon, CloseIcon } from '../../../kit/icons.tsx'
import { keepsEscape } from '../../../kit/layers/escape.ts'
import { type Match, findMatches } from './find.ts'
import { TextSurface } from './TextSurface.tsx'

interface TextEditorProps {
  label: string
  state: EditorState
  /** Takes the focus back afterwards. */
  isCovered: boolean
  onChange: (state: EditorState) => void
  onSave: () => void
}

export function TextEditor({ label, state, isCovered, onChange, onSave }: TextEditorProps) {
  const [isFinding, setFinding] = useState(false)
  const [query, setQuery] = useState('')
  const view = useRef<EditorView>(null)
  const findField = useRef<HTMLInputElement>(null)

  useEffect(() => {
    // Also runs after the first render. TextSurface fills the ref in a layout effect, which comes
    // before this one, so the view already exists.
    if (!isCovered) view.current?.focus()
  }, [isCovered])

  function openFind(): void {
    // The field must be in the DOM before the next line. Without flushSync the ref would still be
    // null on opening.
    flushSync(() => setFinding(true))
    findField.current?.focus()
    findField.current?.select()
  }

  function closeFind(): void {
    setFinding(false)
    view.current?.focus()
  }

  function select({ start, end }: Match): void {
    // Leaves the focus where it is, so that Enter in the find field can go on stepping.
    view.current?.dispatch({
      selection: { anchor: start, head: end },
      effects: EditorView.scrollIntoView(start, { y: 'center' }),
    })
  }

  function onKeyDown(event: KeyboardEvent): void {
    const command = commandLetter(event.nativeEvent)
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

interface FindBarProps {
  text: Text
  query: string
  inputRef: Ref<HTMLInputElement>
  onQuery: (query: string) => void
  onMatch: (match: Match) => void
  onClose: () => void
}

function FindBar({ text, query, inputRef, onQuery, onMatch, onClose }: FindBarProps) {
  const { t } = useTranslation('sftp')
  const [index, setIndex] = useState(0)
  // toString() puts one "\n" between lines, and CodeMirror also counts a line break as one
  // position. So match offsets are document positions, even for a file with "\r\n".
  const plain = useMemo(() => text.toString(), [text])
  const matches = useMemo(() => findMatches(plain, query), [plain, query])
  const total = matches.length
  // An edit can leave fewer matches than index: index 7 with 3 matches gives 2. Without matches
  // this is -1, which the counter shows as 0.
  const current = Math.min(index, total - 1)

  function step(delta: 1 | -1): void {
    if (total === 0) return
    // Adding total keeps the remainder from going negative: back from 0 of 3 is (0 - 1 + 3) % 3 =
    // 2, the last match.
    const next = (current + delta + total) % total
    setIndex(next)
    onMatch(matches[next]!)
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    step(event.shiftKey ? -1 : 1)
  }

  return (
    <div role="search" className="flex items-center gap-1">
      <Input
        ref={inputRef}
        aria-label={t('editor.find')}
        placeholder={t('editor.find')}
        value={query}
        className="h-control-sm w-64"
        onChange={({ target }) => {
          onQuery(target.value)
          setIndex(0)
        }}
        onKeyDown={onKeyDown}
      />
      <output className="min-w-16 px-1.5 text-sm text-muted tabular-nums">
        {query !== '' && t('editor.matches', { current: current + 1, total })}
      </output>
      <IconButton size="sm" label={t('editor.previous')} disabled={total === 0} onClick={() => step(-1)}>
        <ArrowUpIcon />
      </IconButton>
      <IconButton size="sm" label={t('editor.next')} disabled={total === 0} onClick={() => step(1)}>
        <ArrowUpIcon className="rotate-180" />
      </IconButton>
      <IconButton size="sm" label={t('editor.closeFind')} onClick={onClose}>
        <CloseIcon />
      </IconButton>
    </div>
  )
}
