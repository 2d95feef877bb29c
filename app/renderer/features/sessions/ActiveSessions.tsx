/*
 * Lists the running sessions in sections by kind, or offers a way to the hosts when there are
 * none. The rows come in as a prop, while the hosts and the current time are read here once and
 * handed down to each row. Arrow keys, Home and End are handled on the container, so focus can
 * cross from one section to the next.
 */
import type { KeyboardEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { navigateTo } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { SectionHeader } from '../../kit/display/SectionHeader.tsx'
import { SessionsIcon } from '../../kit/icons.tsx'
import { useNow } from '../../state/clock.ts'
import { useHostsById } from './queries.ts'
import type { SessionRow } from './rows.ts'
import { SessionRowItem } from './SessionRowItem.tsx'

/**
 * Each pair holds a row's kind and the key of its section title, in the order shown on the screen.
 */
const SECTIONS = [
  ['terminal', 'section.terminals'],
  ['sftp', 'section.sftp'],
  ['forward', 'section.forwards'],
] as const

/** Durations are shown in whole minutes. */
const CLOCK_STEP_MS = 30_000

export function ActiveSessions({ rows }: { rows: SessionRow[] }) {
  const { t } = useTranslation('sessions')
  const now = useNow(CLOCK_STEP_MS)
  const hosts = useHostsById()
  // A kind without rows gets no key in the result, which is what the "in" check below uses to
  // leave out empty sections.
  const byKind = Object.groupBy(rows, ({ kind }) => kind)
  if (rows.length === 0)
    return (
      <EmptyState
        icon={<SessionsIcon />}
        title={t('emptyTitle')}
        description={t('emptyDescription')}
        action={
          <Button variant="primary" onClick={() => navigateTo('hosts')}>
            {t('pickHost')}
          </Button>
        }
      />
    )

  return (
    <div tabIndex={-1} className="min-h-0 flex-1 overflow-y-auto p-4 outline-none" onKeyDown={moveFocus}>
      <div className="flex flex-col gap-5">
        {SECTIONS.filter(([kind]) => kind in byKind).map(([kind, titleKey]) => (
          <section key={kind} aria-label={t(titleKey)} className="flex flex-col gap-2">
            <SectionHeader title={t(titleKey)} />
            {byKind[kind]?.map((row) => (
              <SessionRowItem key={row.key} row={row} host={hosts.get(row.hostId ?? '')} now={now} />
            ))}
          </section>
        ))}
      </div>
    </div>
  )
}

/** Moves between the rows' main buttons, across all sections. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: list } = event
  // React also passes on the arrow keys of an open menu, although it is in a portal elsewhere.
  if (!list.contains(document.activeElement)) return
  const rows = Array.from(list.querySelectorAll('[data-session-row]'))
  // This is -1 when the container itself has the focus, as its tabIndex allows. Both arrows then
  // lead to row 0: min(last, 0) and max(0, -2).
  const at = rows.findIndex((row) => row.contains(document.activeElement))
  const last = rows.length - 1
  const next = { ArrowDown: Math.min(last, at + 1), ArrowUp: Math.max(0, at - 1), Home: 0, End: last }[key]
  // Other keys are not in the table and keep their normal effect.
  if (next === undefined) return
  event.preventDefault()
  rows[next]?.querySelector('button')?.focus()
}
