/*
 * Draws one session as a list row and offers the actions that fit its state. Everything shown is
 * derived from the row, its host and the time passed in; the component keeps no state, and its
 * clicks go to the workspace's session actions. canReconnect ties the parts together: the buttons
 * at the end of the row and the menu both ask it, so they agree on whether a session is over.
 */
import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HostGlyph } from '../../kit/display/HostGlyph.tsx'
import type { StateTone } from '../../kit/display/StateDot.tsx'
import { TabColorMark } from '../../kit/display/TabColor.tsx'
import { ForwardingIcon, PromptIcon, SftpIcon } from '../../kit/icons.tsx'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { reportError } from '../../kit/layers/toast.ts'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { stopForward } from '../../workspace/forwards.ts'
import {
  closeSession,
  disconnectSession,
  duplicateSession,
  openSession,
  openSftpFor,
  reconnectSession,
  shareSession,
  showConnectionLog,
} from '../../workspace/session-actions.ts'
import type { RowState, SessionRow } from './rows.ts'

/**
 * Being a Record over RowState, this table fails the type check when a new state has no tone.
 */
const TONE: Record<RowState, StateTone> = {
  connected: 'on',
  connecting: 'busy',
  reconnecting: 'busy',
  closed: 'off',
  failed: 'error',
}
const GLYPH = { terminal: <PromptIcon />, sftp: <SftpIcon />, forward: <ForwardingIcon /> }
const MINUTE_MS = 60_000

export function SessionRowItem({ row, host, now }: { row: SessionRow; host?: EntityView<'host'>; now: number }) {
  const { t } = useTranslation('sessions')
  const { kind, state, ordinal, tabPanes } = row
  // A missing or zero ordinal leaves the title without a number.
  const title = ordinal ? t('ordinal', { title: row.title, n: ordinal }) : row.title
  return (
    <div data-session-row>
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
        state={{ tone: TONE[state], label: stateText(t, row, now) }}
        onSelect={() => openSession(row)}
        menu={menuOf(t, row)}
        menuLabel={t('actions.menuFor', { title })}
        trailing={
          canReconnect(row) ? (
            <div className="flex gap-2">
              <Button size="sm" variant="primary" onClick={() => reconnectSession(row)}>
                {t('actions.reconnect')}
              </Button>
              <Button size="sm" onClick={() => closeSession(row)}>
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
 * The first match wins: the error of a failed session, then the plain state when there is no
 * connection time, then the duration.
 */
function stateText(t: TFunction<'sessions'>, { state, error, connectedAt }: SessionRow, now: number): string {
  // A failed session without an error message falls through to the lines below.
  if (state === 'failed' && error) return t('state.failedWith', { message: error })
  if (connectedAt === undefined) return t(`state.${state}`)
  // For 125 minutes, hours is 2 and minutes is 5. Below one minute, total is 0 and "now" is shown.
  // The time passed in may lag behind a session that has just connected; total is then -1, which
  // also gives "now".
  const total = Math.floor((now - connectedAt) / MINUTE_MS)
  const [hours, minutes] = [Math.floor(total / 60), total % 60]
  const key = total < 1 ? 'duration.now' : hours < 1 ? 'duration.min' : 'duration.hours'
  return t('state.connectedFor', { duration: t(key, { hours, minutes }) })
}

/**
 * Builds the menu from a table of all actions, keeping those whose condition holds, in the table's
 * order.
 */
function menuOf(t: TFunction<'sessions'>, row: SessionRow): MenuEntry[] {
  const { kind, protocol, state, ruleId } = row
  const isTerminal = kind === 'terminal'
  // Each line holds the id, which is also the translation key, whether the action is offered, and
  // what it runs. A failed terminal with neither a rule nor a session id gets open, reconnect,
  // duplicate, log and close. A row with a ruleId gets stopForward in place of duplicate and
  // close; ruleId is certain to be set there, because the action is offered only then.
  const actions = [
    ['open', true, openSession],
    ['reconnect', canReconnect(row), reconnectSession],
    ['disconnect', isTerminal && !canReconnect(row), disconnectSession],
    ['duplicate', !ruleId, duplicateSession],
    ['sftp', protocol === 'ssh' && state === 'connected', openSftpFor],
    ['share', isTerminal && row.sessionId !== null, shareSession],
    ['log', isTerminal, showConnectionLog],
    ['stopForward', Boolean(ruleId), () => void stopForward(ruleId!).catch(reportError)],
    ['close', !ruleId, closeSession],
  ] as const
  return actions
    .filter(([, isOffered]) => isOffered)
    .map(([id, , run]) => ({
      id,
      label: t(`actions.${id}`),
      danger: id === 'close' || id === 'stopForward',
      // Each action is given the whole row; stopForward ignores it and uses the ruleId from above.
      onSelect: () => run(row),
    }))
}

/**
 * Only a terminal can be reconnected. Disconnect is offered on the opposite condition, so a
 * terminal's menu has exactly one of the two.
 */
const canReconnect = ({ kind, state }: SessionRow): boolean =>
  kind === 'terminal' && (state === 'failed' || state === 'closed')
