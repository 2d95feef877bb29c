/*
 * Shows a team's audit events in a panel that can be folded away, and opens the export dialog.
 * Nothing is fetched until the panel is first opened; later pages are requested with the id of the
 * last event shown and appended to the list. Each event is rendered as a time and a translated
 * sentence with the names of the people involved filled in.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AuditEventView, TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { eventKey } from '../teams/audit-events.ts'
import { nameOf } from '../teams/member-name.ts'
import { AuditExportDialog } from './AuditExportDialog.tsx'

const PAGE_EVENTS = 50

/** The server's audit log of a team, newest first. */
export function AuditLog({ team }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const panelId = useId()
  const [isOpen, setOpen] = useState(false)
  const [isExporting, setExporting] = useState(false)
  const [events, setEvents] = useState<readonly AuditEventView[]>([])
  // The initial value is not visible, since the button for older events also needs a list that
  // isn't empty.
  const [hasOlder, setHasOlder] = useState(true)
  const {
    submit: read,
    isBusy,
    error,
  } = useSubmit(true, async (before?: string) => {
    // Without a cursor the key is omitted and the first page is read.
    const page = await invoke('teams.audit', { teamId: team.id, limit: PAGE_EVENTS, ...(before && { before }) })
    // A read with a cursor appends, one without replaces the list. The order stays newest first
    // just as long as the cursor is the id of the last event.
    setEvents(before ? [...events, ...page.events] : page.events)
    // A full page is taken as a sign of more: 50 events keep the button, 49 remove it. A log of
    // exactly 50 events therefore offers one more read, which adds nothing and hides the button.
    setHasOlder(page.events.length === PAGE_EVENTS)
  })

  function toggle() {
    setOpen(!isOpen)
    // isOpen still holds the value from before the click, so this runs on opening. Loaded events
    // are kept when the panel is folded and opened again, while an empty list, also one left by a
    // failed read, is fetched anew.
    if (!isOpen && events.length === 0) read()
  }

  const isEmpty = events.length === 0
  return (
    <div className="flex flex-col items-start gap-2 px-3 py-2">
      <Button size="inline" variant="text" aria-expanded={isOpen} aria-controls={panelId} onClick={toggle}>
        <ChevronIcon direction={isOpen ? 'down' : 'right'} className="size-3.5 text-muted" />
        {t(isOpen ? 'audit.hide' : 'audit.show')}
      </Button>
      <div id={panelId} hidden={!isOpen} className="flex w-full flex-col items-start gap-2 pb-1">
        {error && <ErrorText>{error}</ErrorText>}
        <Button size="sm" onClick={() => setExporting(true)}>
          {t('auditExport.open')}
        </Button>
        {isEmpty && !error && <p className="text-muted">{t(isBusy ? 'audit.loading' : 'audit.empty')}</p>}
        {!isEmpty && (
          <ol
            aria-label={t('audit.title')}
            // Lets it be scrolled with the keyboard.
            tabIndex={0}
            className="flex max-h-80 w-full flex-col gap-1 overflow-y-auto rounded-md border p-2 text-sm"
          >
            {events.map((event) => (
              <AuditEvent key={event.id} team={team} event={event} />
            ))}
          </ol>
        )}
        {!isEmpty && hasOlder && (
          <Button size="sm" busy={isBusy} onClick={() => read(events.at(-1)?.id)}>
            {t(isBusy ? 'audit.loading' : 'audit.loadOlder')}
          </Button>
        )}
      </div>
      {isExporting && <AuditExportDialog team={team} onClose={() => setExporting(false)} />}
    </div>
  )
}

function AuditEvent({ team, event }: { team: TeamView; event: AuditEventView }) {
  const { t } = useTranslation('account')
  const { type, meta, at } = event
  // A missing id gives an empty string, and an id that is no longer among the members gives the
  // text for a former member.
  function nameAt(userId: string | null): string {
    if (!userId) return ''
    return team.members.some((member) => member.userId === userId) ? nameOf(team, userId) : t('audit.formerMember')
  }
  // The content of meta is not typed, so itemType is treated as unknown and used below just when
  // it is a string.
  const { itemType } = (meta ?? {}) as { itemType?: unknown }
  // The same set of values is passed for all event types; the translation picked by eventKey uses
  // the ones it needs.
  const values = {
    actor: nameAt(event.actorId),
    user: nameAt(event.userId),
    type,
    kind: typeof itemType === 'string' ? itemType : '',
  }
  return (
    <li className="flex flex-wrap gap-x-3">
      <time dateTime={new Date(at).toISOString()} className="w-40 shrink-0 text-muted tabular-nums">
        {formatDate(at, DATE_AND_TIME)}
      </time>
      <span className="min-w-40 flex-1 wrap-anywhere">{t(eventKey(event), values)}</span>
    </li>
  )
}
