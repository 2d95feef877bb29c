/*
 * Shows the sessions screen, which switches between the active sessions and the connection
 * history. The chosen view lives in a shared store, while the search text is held by the screen
 * and passed to both the tool bar and the history list. Active rows are grouped by kind into
 * sections, and each row works out its state text, buttons and menu from its data and a clock that
 * ticks for the whole list. Keyboard focus is moved by the container, which finds the rows by
 * their data-session-row attribute.
 */
import type { TFunction } from 'i18next'
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { navigateTo, useSessionsUi } from '../../frame/navigation.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HostGlyph } from '../../kit/display/HostGlyph.tsx'
import { SectionHeader } from '../../kit/display/SectionHeader.tsx'
import type { StateTone } from '../../kit/display/StateDot.tsx'
import { TabColorMark } from '../../kit/display/TabColor.tsx'
import { ForwardingIcon, PromptIcon, SessionsIcon, SftpIcon } from '../../kit/icons.tsx'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { reportError } from '../../kit/layers/toast.ts'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { useNow } from '../../state/clock.ts'
import { stopForward } from '../../workspace/forwards.ts'
import { NewSessionButton } from '../../workspace/NewSessionMenu.tsx'
import {
  requestCloseSession,
  disconnectSession,
  duplicateSession,
  openSession,
  openSftpFor,
  reconnectSession,
  shareSession,
  showConnectionLog,
} from '../../workspace/session-actions.ts'
import { openJoinShare } from '../../workspace/share/shares.ts'
import { type RowState, type SessionRow, useHostsById, useSessionRows } from './session-rows.ts'
import { HistoryTools, SessionHistory } from './SessionHistory.tsx'

export function SessionsScreen() {
  const { t } = useTranslation('sessions')
  // Kept outside the component, so the choice survives leaving the screen and other code can set
  // it.
  const view = useSessionsUi((ui) => ui.view)
  const rows = useSessionRows()
  // Held here because the search field and the list are siblings. The text therefore also survives
  // a switch to the active sessions and back.
  const [search, setSearch] = useState('')
  return (
    <div className="flex size-full flex-col">
      <ScreenHeader
        title={t('title')}
        actions={
          <>
            <Button onClick={openJoinShare}>{t('join')}</Button>
            <NewSessionButton />
          </>
        }
        toolbar={
          <>
            <SegmentedControl
              aria-label={t('view.label')}
              value={view}
              options={[
                { value: 'active', label: t('view.active') },
                { value: 'history', label: t('view.history') },
              ]}
              onChange={(chosen) => useSessionsUi.setState({ view: chosen })}
            />
            {view === 'history' && <HistoryTools search={search} onSearch={setSearch} />}
          </>
        }
      />
      {view === 'history' ? <SessionHistory search={search} /> : <ActiveSessions rows={rows} />}
    </div>
  )
}

/**
 * The order here is the order on the screen. A kind that is missing from this list would not be
 * shown at all, although its rows would still prevent the empty state.
 */
const SECTIONS = [
  ['terminal', 'section.terminals'],
  ['sftp', 'section.sftp'],
  ['forward', 'section.forwards'],
] as const

/** Durations are shown in whole minutes. */
const CLOCK_STEP_MS = 30_000

function ActiveSessions({ rows }: { rows: SessionRow[] }) {
  const { t } = useTranslation('sessions')
  // One clock for all rows, so that their durations change together. The hooks must stay above the
  // early return for an empty list, as React needs them called in the same order each time.
  const now = useNow(CLOCK_STEP_MS)
  const hosts = useHostsById()
  // Rows keep their given order within a section.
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

  // The tabIndex of -1 lets the container take focus from a click or from code without making it a
  // stop for the Tab key.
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
  // The handler sits on the container, so currentTarget is the whole list and not the button that
  // has the focus.
  const { key, currentTarget: list } = event
  // React also passes on the arrow keys of an open menu, although it is in a portal elsewhere.
  if (!list.contains(document.activeElement)) return
  // Read from the page at each key press, in document order, so the result follows the sections as
  // they are shown and needs no list of refs.
  const rows = Array.from(list.querySelectorAll('[data-session-row]'))
  const at = rows.findIndex((row) => row.contains(document.activeElement))
  const last = rows.length - 1
  // The ends do not wrap around. With three rows and focus on the last, ArrowDown gives min(2, 3),
  // which is 2, and ArrowUp gives 1.
  const next = { ArrowDown: Math.min(last, at + 1), ArrowUp: Math.max(0, at - 1), Home: 0, End: last }[key]
  if (next === undefined) return
  // Keeps the arrow keys, Home and End from scrolling the list as well.
  event.preventDefault()
  // Focuses the first button inside the row, so the row's main button has to come before its
  // others in the markup. With no rows, the index finds nothing and the focus stays.
  rows[next]?.querySelector('button')?.focus()
}

/**
 * The tone by state alone; a waiting row overrides it with 'waiting'.
 */
const TONE: Record<RowState, StateTone> = {
  connected: 'on',
  connecting: 'busy',
  reconnecting: 'busy',
  closed: 'off',
  failed: 'error',
}
const GLYPH = { terminal: <PromptIcon />, sftp: <SftpIcon />, forward: <ForwardingIcon /> }
/**
 * Divides a difference of timestamps in milliseconds into minutes.
 */
const MINUTE_MS = 60_000

function SessionRowItem({ row, host, now }: { row: SessionRow; host?: EntityView<'host'>; now: number }) {
  const { t } = useTranslation('sessions')
  // isWaiting is separate from state: a row keeps its state while it waits, and only the tone and
  // the text change.
  const { kind, state, isWaiting, ordinal, tabPanes } = row
  // The numbered title is also used for the group's label and the menu's label, so sessions with
  // the same title can be told apart by name.
  const title = ordinal ? t('ordinal', { title: row.title, n: ordinal }) : row.title
  return (
    <div data-session-row role="group" aria-label={title}>
      <ListRow
        leading={
          host && resolveOs(host) ? (
            <HostGlyph host={host} />
          ) : (
            <GlyphTile glyph={GLYPH[kind]} tone={state === 'failed' ? 'neutral' : 'primary'} />
          )
        }
        title={title}
        badge={
          <>
            <TabColorMark color={row.color} />
            <Badge tone="neutral">{t(`protocol.${row.protocol}`)}</Badge>
            {row.isShared && <Badge>{t('shared')}</Badge>}
          </>
        }
        subtitle={row.detail}
        monoSubtitle
        meta={kind === 'terminal' && tabPanes > 1 && t('panes', { count: tabPanes })}
        state={{ tone: isWaiting ? 'waiting' : TONE[state], label: stateText(t, row, now) }}
        onSelect={() => openSession(row)}
        menu={menuOf(t, row)}
        menuLabel={t('actions.menuFor', { title })}
        trailing={
          canReconnect(row) ? (
            <div className="flex gap-2">
              <Button size="sm" variant="primary" onClick={() => reconnectSession(row)}>
                {t('actions.reconnect')}
              </Button>
              <Button size="sm" onClick={() => requestCloseSession(row)}>
                {t('actions.close')}
              </Button>
            </div>
          ) : (
            <Button size="sm" onClick={() => openSession(row)}>
              {t('actions.open')}
            </Button>
          )
        }
      />
    </div>
  )
}

/**
 * The order of the checks sets which text wins: a failure with its message, the row's own label,
 * waiting, the plain state, and last the duration.
 */
function stateText(t: TFunction<'sessions'>, row: SessionRow, now: number): string {
  const { state, isWaiting, error, connectedAt } = row
  if (state === 'failed' && error) return t('state.failedWith', { message: error })
  // Comes before the waiting text, so a waiting row with a label of its own shows that label,
  // although its tone is still 'waiting'.
  if (row.stateLabel) return row.stateLabel
  // Taken from the terminal's translations through i18n, because t is bound to the 'sessions'
  // namespace.
  if (isWaiting) return i18n.t('terminal:status.awaiting')
  // Without a connection time there is nothing to count from, so the state is simply named.
  if (connectedAt === undefined) return t(`state.${state}`)
  // Rounded down to whole minutes: 90 seconds gives 1. The clock moves in steps, so a new session
  // may have connected after its last tick; the negative result is below 1 and shows as "now".
  const total = Math.floor((now - connectedAt) / MINUTE_MS)
  // A total of 59 gives 0 hours and uses the minutes text; 60 gives 1 hour and 0 minutes and uses
  // the hours text.
  const [hours, minutes] = [Math.floor(total / 60), total % 60]
  const key = total < 1 ? 'duration.now' : hours < 1 ? 'duration.min' : 'duration.hours'
  return t('state.connectedFor', { duration: t(key, { hours, minutes }) })
}

/**
 * Lists the actions that fit the row. Open is offered for every row, so the menu is never empty.
 */
function menuOf(t: TFunction<'sessions'>, row: SessionRow): MenuEntry[] {
  const { kind, protocol, state, ruleId } = row
  const isTerminal = kind === 'terminal'
  // The conditions decide what is offered, not what is greyed out. A connected ssh terminal that
  // has a session id and no rule gets open, disconnect, duplicate, sftp, share, log and close. The
  // stopForward action handles its own failure, since its promise is dropped here.
  const actions = [
    ['open', true, openSession],
    ['reconnect', canReconnect(row), reconnectSession],
    ['disconnect', isTerminal && !canReconnect(row), disconnectSession],
    ['duplicate', !ruleId, duplicateSession],
    ['sftp', protocol === 'ssh' && state === 'connected', openSftpFor],
    ['share', isTerminal && row.sessionId !== null, shareSession],
    ['log', isTerminal, showConnectionLog],
    ['stopForward', Boolean(ruleId), () => void stopForward(ruleId!).catch(reportError)],
    ['close', !ruleId, requestCloseSession],
  ] as const
  // The ids keep their literal types thanks to "as const", so each label key can be checked
  // against the translations.
  return actions
    .filter(([, isOffered]) => isOffered)
    .map(([id, , run]) => ({
      id,
      label: t(`actions.${id}`),
      danger: id === 'close' || id === 'stopForward',
      // The row is the one from the render that built this menu; an action sees its values as they
      // were then.
      onSelect: () => run(row),
    }))
}

/**
 * Decides in three places: the buttons at the end of the row, and the reconnect and disconnect
 * entries of the menu. A terminal that is still connecting or reconnecting does not count, so it
 * can be disconnected instead.
 */
const canReconnect = ({ kind, state }: SessionRow): boolean =>
  kind === 'terminal' && (state === 'failed' || state === 'closed')
