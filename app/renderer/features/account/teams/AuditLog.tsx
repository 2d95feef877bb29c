/*
 * Shows a team's audit events in a panel that folds out, and exports them to a file. Opening the
 * panel loads the first page, and the button below the list reads older pages, starting from the
 * last event shown. Export is a separate dialog that asks for its own range and types and does not
 * depend on the events loaded. Each event is turned into a sentence by choosing a text key from
 * its type and filling in names and values from the event, the team and the vaults.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AuditEventView, TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { type ExportFormat, ExportFormatField } from '../../../kit/forms/ExportFormatField.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ChevronIcon } from '../../../kit/icons.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useVaults } from '../../../state/entities.ts'
import { exportRange } from './export-range.ts'
import { nameOf, fileNameOf } from './team.ts'

/**
 * Serves as the request limit and as the test for whether more events may follow, so both must use
 * the same number.
 */
const PAGE_EVENTS = 50

/** The server's audit log of a team, newest first. */
export function AuditLog({ team }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const panelId = useId()
  const [isOpen, setOpen] = useState(false)
  const [isExporting, setExporting] = useState(false)
  const [events, setEvents] = useState<readonly AuditEventView[]>([])
  // Starts as true but has no effect until events exist, because the button for older ones also
  // needs a list that is not empty.
  const [hasOlder, setHasOlder] = useState(true)
  const {
    submit: read,
    isBusy,
    error,
  } = useSubmit(true, async (before?: string) => {
    // The id of the oldest event shown is the cursor. On the first read it is left out of the
    // request entirely.
    const page = await invoke('teams.audit', { teamId: team.id, limit: PAGE_EVENTS, ...(before && { before }) })
    // An older page is appended, which keeps the newest first. A read without a cursor replaces
    // the list.
    setEvents(before ? [...events, ...page.events] : page.events)
    // A full page suggests that there is more: 50 events keep the button, 37 remove it. When the
    // log ends exactly at a page's edge, one further read returns 0 events and the button goes
    // away then.
    setHasOlder(page.events.length === PAGE_EVENTS)
  })

  function toggle() {
    setOpen(!isOpen)
    // Here isOpen still has the value from before the click, so this means "is being opened".
    // Events already loaded are shown again without a request, while an empty list, for instance
    // after a failed read, is tried again.
    if (!isOpen && events.length === 0) read()
  }

  const isEmpty = events.length === 0
  // The panel is hidden instead of being removed, so the id in aria-controls refers to an element
  // that exists even while it is closed.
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

export function AuditExportDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation('account')
  const form = useForm({
    values: { format: 'csv' as ExportFormat, from: '', to: '', types: '' },
    async submit({ format, ...values }) {
      // The first ten characters of the ISO form are the date as YYYY-MM-DD. It is the day in UTC,
      // which near midnight can differ from the local one.
      const today = new Date().toISOString().slice(0, 10)
      const path = await pickSavePath({
        title: t('auditExport.saveTitle'),
        defaultPath: `${fileNameOf(team.name)}-audit-${today}.${format}`,
        filters: [{ name: format.toUpperCase(), extensions: [format] }],
      })
      // Cancelling the file dialog ends the submit without an export, and this dialog stays open
      // with its values.
      if (!path) return
      // Splits at commas, trims, and drops empty parts, since flatMap flattens the empty array to
      // nothing. For example, "a, , b" gives a and b.
      const types = values.types.split(',').flatMap((type) => type.trim() || [])
      // The range is a constant declared further down in the component. It can be read here
      // because submit runs only after the render that sets it. An empty list of types is left out
      // of the request.
      await invoke('teams.audit.export', {
        teamId: team.id,
        format,
        ...range,
        ...(types.length > 0 && { types }),
        path,
      })
      toast({ title: t('auditExport.done'), description: path, variant: 'success' })
      onClose()
    },
  })
  const range = exportRange(form.values.from, form.values.to)
  // Needs both bounds, so a range open at either end is accepted. Equal bounds are refused as well
  // as reversed ones.
  const isBadRange = range.from !== undefined && range.to !== undefined && range.from >= range.to
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('auditExport.title', { name: team.name })}
      description={t('auditExport.description')}
      submitLabel={t('auditExport.save')}
      submitDisabled={isBadRange}
      {...form.dialog}
    >
      <ExportFormatField {...form.bind('format')} />
      <FieldRow>
        <TextField type="date" label={t('auditExport.from')} help="audit.from" {...form.field('from')} />
        <TextField type="date" label={t('auditExport.to')} help="audit.to" {...form.field('to')} />
      </FieldRow>
      {isBadRange && <ErrorText small>{t('auditExport.badRange')}</ErrorText>}
      <TextField
        label={t('auditExport.types')}
        help="audit.types"
        placeholder={t('auditExport.typesPlaceholder')}
        {...form.field('types')}
      />
    </FormDialog>
  )
}

function AuditEvent({ team, event }: { team: TeamView; event: AuditEventView }) {
  const { t } = useTranslation('account')
  const { type, meta, at } = event
  // An event without a user id gives an empty name, so the text's parameter is always a string.
  const nameAt = (userId: string | null): string => (userId ? nameOf(team, userId) : '')
  // The metadata has no fixed shape, so its fields are read as unknown and each is checked to be a
  // string, or compared with a known id, before use.
  const { itemType, vaultId, email, from, to } = (meta ?? {}) as Record<string, unknown>
  const vaults = useVaults().data
  const values = {
    // Whoever is renamed keeps the name in what happened before.
    actor: event.actorName ?? nameAt(event.actorId),
    user: event.userName ?? nameAt(event.userId),
    from: typeof from === 'string' ? from : '',
    to: typeof to === 'string' ? to : '',
    type,
    kind: typeof itemType === 'string' ? itemType.replaceAll('_', ' ') : '',
  }
  // An email address takes precedence over a vault. A vault that is not among those loaded here
  // has no name to show, and the addition is then left out.
  const about = typeof email === 'string' ? email : vaults?.find(({ id }) => id === vaultId)?.name
  return (
    <li className="flex flex-wrap gap-x-3">
      <time dateTime={new Date(at).toJSON()} className="w-40 shrink-0 text-muted tabular-nums">
        {formatDate(at, DATE_AND_TIME)}
      </time>
      <span className="min-w-40 flex-1 wrap-anywhere">
        {t(eventKey(event), values)}
        {about && <span className="text-muted"> · {about}</span>}
      </span>
    </li>
  )
}

/** Text keys by type of audit event. */
const EVENT_KEYS = {
  'team.created': 'audit.teamCreated',
  'team.updated': 'audit.teamUpdated',
  'team.transfer.started': 'audit.transferStarted',
  'team.transfer.accepted': 'audit.transferAccepted',
  'team.transfer.cancelled': 'audit.transferCancelled',
  'team.transfer.declined': 'audit.transferDeclined',
  'team.digest.updated': 'audit.digestUpdated',
  'team.statement': 'audit.statementSigned',
  'team.saml.updated': 'audit.samlUpdated',
  'team.saml.removed': 'audit.samlRemoved',
  'auth.saml.signin': 'audit.samlSignIn',
  'auth.sso.refused': 'audit.ssoRefused',
  'account.passkey.added': 'audit.passkeyAdded',
  'account.passkey.removed': 'audit.passkeyRemoved',
  'account.passkey.used': 'audit.passkeyUsed',
  'account.renamed': 'audit.renamed',
  'invite.created': 'audit.inviteCreated',
  'invite.withdrawn': 'audit.inviteWithdrawn',
  'member.added': 'audit.memberAdded',
  'member.removed': 'audit.memberRemoved',
  'vault.created': 'audit.vaultCreated',
  'vault.deleted': 'audit.vaultDeleted',
  'vault.rotated': 'audit.vaultRotated',
  'vault.shared': 'audit.vaultShared',
  'vault.unshared': 'audit.vaultUnshared',
  'vault.access_expired': 'audit.vaultAccessExpired',
  'device.revoked': 'audit.deviceRevoked',
  'audit.exported': 'audit.exported',
  'team.policy.relaxed': 'audit.policyRelaxed',
  'team.signer.tail_share': 'audit.tailShare',
  'team.checkpoint_needed': 'audit.checkpointNeeded',
  'vault.soft_deleted': 'audit.vaultSoftDeleted',
  'vault.restored': 'audit.vaultRestored',
  'vault.purged': 'audit.vaultPurged',
  'team.proposal.created': 'audit.proposalCreated',
  'team.proposal.resolved': 'audit.proposalResolved',
  'team.attestation.overruled': 'audit.attestationOverruled',
  'report.exported': 'audit.reportExported',
  'vault.rotation_limited': 'audit.rotationLimited',
} as const

/**
 * Each entry completes a key under audit.signIn. A method not listed uses the text for "other".
 */
const SIGN_IN_METHODS = ['password', 'sso', 'saml', 'recovery'] as const
/**
 * Each entry completes a key under audit.item, and an unlisted action is described as an update.
 */
const ITEM_ACTIONS = ['created', 'updated', 'deleted'] as const

/** The text's parameters are `actor`, `user`, `from`, `to`, `type` and `kind`. */
function eventKey({ type, meta }: Pick<AuditEventView, 'type' | 'meta'>) {
  // Two types need a detail from the metadata to select their text, so they are handled before the
  // table, which has no entry for them. A sign-in with the method "saml" gives audit.signIn.saml.
  // The const assertions keep the keys as literal types instead of plain strings.
  const { method, action } = (meta ?? {}) as { method?: unknown; action?: unknown }
  if (type === 'auth.signin')
    return `audit.signIn.${SIGN_IN_METHODS.find((known) => known === method) ?? 'other'}` as const
  if (type === 'item.changed')
    return `audit.item.${ITEM_ACTIONS.find((known) => known === action) ?? 'updated'}` as const
  // A type without an entry still gets a line, whose text can name it through the `type`
  // parameter.
  return isKnown(type) ? EVENT_KEYS[type] : 'audit.other'
}

/**
 * Looks at own properties only. With the `in` operator, a type such as "toString" would be found
 * on the prototype and give a function instead of a text key.
 */
const isKnown = (type: string): type is keyof typeof EVENT_KEYS => Object.hasOwn(EVENT_KEYS, type)
