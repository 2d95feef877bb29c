/*
 * Lets the user type a path or jump to one of its parent folders from a menu. Typed text lives in
 * the pane as a draft, separate from the path, and Enter asks the pane to submit it. Choosing a
 * crumb goes straight to the pane's goTo and bypasses the draft.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../../commands/accelerators.ts'
import { shownName } from '../../../format/file-name.ts'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { Menu } from '../../../kit/layers/Menu.tsx'
import { type PaneModel, usePane } from './pane-model.ts'
import { breadcrumbs } from './typed-path.ts'

/** The path as an editable field and as a list of parent folders. */
export function PathBar({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const path = usePane(pane, (state) => state.path)
  // Null stands for no draft, so the field falls back to the path; an empty string remains visible
  // as typed.
  const draft = usePane(pane, ({ pathDraft }) => pathDraft)
  const isInvalid = usePane(pane, ({ pathProblem }) => pathProblem !== null)
  const isIdle = usePane(pane, ({ status }) => status === 'idle')
  const field = useRef<HTMLInputElement>(null)

  // Scrolls to the end, since the deepest folders tell most.
  useEffect(() => {
    const input = field.current!
    // The observer's first report comes right after observe, so each new path is scrolled to its
    // end without waiting for a resize. A focused field is left alone.
    const observer = new ResizeObserver(() => {
      if (document.activeElement !== input) input.scrollLeft = input.scrollWidth
    })
    observer.observe(input)
    return () => observer.disconnect()
  }, [path])

  function onKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    // Enter may only confirm an input method composition, which must not submit the path.
    if (isComposing(nativeEvent)) return
    if (key === 'Enter') pane.submitPathDraft()
    if (key === 'Escape') pane.dispatch({ type: 'setPathDraft', value: null })
  }

  // Navigation needs the raw crumb, since the label may differ from it. The last one is disabled,
  // as it is the current path.
  const crumbs = breadcrumbs(path).map((crumb, at, { length }) => ({
    id: crumb,
    label: shownName(crumb),
    disabled: at === length - 1,
    onSelect: () => void pane.goTo(crumb),
  }))

  return (
    <div className="relative flex min-w-0 flex-1 items-center">
      <Input
        ref={field}
        aria-label={t('path.field')}
        autoComplete="off"
        value={draft ?? shownName(path)}
        invalid={isInvalid}
        disabled={isIdle}
        className="h-control-sm pr-7 pl-2 font-mono text-sm"
        onChange={({ target }) => pane.dispatch({ type: 'setPathDraft', value: target.value })}
        onKeyDown={onKeyDown}
      />
      <Menu
        align="end"
        items={crumbs}
        className="max-w-2xl font-mono text-sm **:data-disabled:font-bold"
        trigger={
          <IconButton label={t('path.crumbs')} disabled={path === ''} className="absolute right-0.5 size-6 text-muted">
            <ChevronIcon direction="down" className="size-3.5" />
          </IconButton>
        }
      />
    </div>
  )
}
