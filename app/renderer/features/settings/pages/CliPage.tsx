/*
 * Explains how to set up the command line tool and manages its access tokens. Two queries feed the
 * page: the tool's status picks the setup text and supplies the default folder, and the token list
 * is fetched again after a token is made or revoked. One dialog state drives the rest. The form
 * for a new token hands its result to the page, which replaces the form with a dialog that shows
 * the token, and revoking asks for confirmation first.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CliTokenView } from '#contract/ipc/views/cli'
import { CLI_SCOPES, type CliScope, MAX_TOKEN_NAME, TOKEN_PREFIX } from '#core-model/settings/cli-tokens'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { copySecret } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { codeClass, rowClass } from '../../../kit/styles.ts'

/**
 * Shows the token as its prefix and an ellipsis, so the first line is a pattern to fill in, while
 * the other two can be run as they stand.
 */
const EXAMPLE = `export VELMARCH_TOKEN=${TOKEN_PREFIX}…
velmarch-cli hosts
velmarch-cli help`

/**
 * In milliseconds, like the ttlMs of a request. A lifetime of 30d becomes 30 × 24 × 3,600,000 =
 * 2,592,000,000.
 */
const HOUR = 3_600_000
const DAY = 24 * HOUR

/**
 * `satisfies` makes the type check fail if a scope has no key here, and `as const` keeps the exact
 * strings for the typed translation function. The help topics are built from the same strings with
 * "settings." in front, so renaming a key affects both.
 */
const SCOPE_KEYS = {
  hosts: 'cli.scope.hosts',
  connect: 'cli.scope.connect',
  run: 'cli.scope.run',
  sftp: 'cli.scope.sftp',
  'read-only': 'cli.scope.readOnly',
} as const satisfies Record<CliScope, string>

/**
 * Each value is also the end of its label key, such as cli.lifetime.30d. The type of a token's
 * lifetime is derived from this list, so a new entry needs a translated text but no change of
 * type.
 */
const LIFETIMES = [
  { value: '1d', ms: DAY },
  { value: '7d', ms: 7 * DAY },
  { value: '30d', ms: 30 * DAY },
  { value: '90d', ms: 90 * DAY },
  { value: '365d', ms: 365 * DAY },
] as const

interface TokenChoices {
  name: string
  scopes: CliScope[]
  lifetime: (typeof LIFETIMES)[number]['value']
  /** Undefined for the default. */
  folder: string | undefined
}
/**
 * One scope is ticked from the start, so the scope check already passes and the name is all that
 * must be filled in.
 */
const NEW_TOKEN: TokenChoices = { name: '', scopes: ['hosts'], lifetime: '30d', folder: undefined }

/** The only place that holds the token itself, from its creation until "Done". */
type OpenDialog =
  | { kind: 'new' }
  | { kind: 'made'; token: string; name: string }
  | { kind: 'revoke'; token: CliTokenView }

export function CliPage() {
  const { t } = useTranslation('settings')
  // The pending flag holds back the text about a missing command until the status request has
  // settled. Without it, that text would appear briefly while the first answer loads.
  const { data: status, isPending: isStatusPending } = useQuery({
    queryKey: ['cli.status'],
    queryFn: () => invoke('cli.status'),
  })
  const tokens = useQuery({ queryKey: ['cli.tokens'], queryFn: () => invoke('cli.tokens.list') })
  const [dialog, setDialog] = useState<OpenDialog>()
  // Also drops the token of a 'made' dialog, after which the page has no copy left to show.
  const close = () => setDialog(undefined)

  // The confirmation closes without waiting for the request. If the request fails, the token is
  // still listed after the refetch and can be revoked from its row again.
  function revoke({ id }: CliTokenView) {
    close()
    // Refreshed even after an error, because another window may have revoked it.
    void attempt(() => invoke('cli.tokens.revoke', { id })).then(() => tokens.refetch())
  }

  // The states of the token list are tested separately and not as a chain, so after a failed
  // refresh the error appears above the tokens that were loaded earlier.
  return (
    <PageFrame title={t('categories.cli')}>
      <p className="text-muted">{t('cli.hint')}</p>
      <section className="flex flex-col gap-3">
        <SectionHeader title={t('cli.setupTitle')} />
        {status?.error && <Notice tone="warning">{t('cli.notListening', { reason: status.error })}</Notice>}
        {status?.command ? (
          <>
            {status.isInstalled ? (
              <p>{t('cli.installed')}</p>
            ) : (
              <>
                <p>{t('cli.setupBody')}</p>
                <CodeBlock>{status.command}</CodeBlock>
                <p>{t('cli.setupNode')}</p>
              </>
            )}
            <CodeBlock>{EXAMPLE}</CodeBlock>
          </>
        ) : (
          !isStatusPending && <p className="text-muted">{t('cli.noCommand')}</p>
        )}
      </section>
      <section className="flex flex-col gap-3">
        <SectionHeader
          title={t('cli.tokensTitle')}
          action={
            <Button size="sm" onClick={() => setDialog({ kind: 'new' })}>
              {t('cli.new')}
            </Button>
          }
        />
        {tokens.error && <LoadFailure error={tokens.error} onRetry={tokens.refetch} />}
        {tokens.isPending && <ListSkeleton rowHeight={60} className="h-15" />}
        {tokens.data?.length === 0 && <p className="text-muted">{t('cli.empty')}</p>}
        {tokens.data && tokens.data.length > 0 && (
          <Group>
            {tokens.data.map((token) => (
              <TokenRow key={token.id} token={token} onRevoke={() => setDialog({ kind: 'revoke', token })} />
            ))}
          </Group>
        )}
      </section>
      {dialog?.kind === 'new' && (
        <NewTokenDialog
          defaultFolder={status?.defaultFolder ?? ''}
          onClose={close}
          onMade={(token, name) => {
            // Swaps the form for the token dialog in one state change. The refetch isn't awaited,
            // so a slow or failed reload of the list can't delay showing the token.
            setDialog({ kind: 'made', token, name })
            void tokens.refetch()
          }}
        />
      )}
      {dialog?.kind === 'made' && <MadeTokenDialog token={dialog.token} name={dialog.name} onClose={close} />}
      {dialog?.kind === 'revoke' && (
        <ConfirmDialog
          open
          destructive
          title={t('cli.revokeTitle', { name: dialog.token.name })}
          description={t('cli.revokeBody')}
          confirmLabel={t('cli.revoke')}
          onConfirm={() => revoke(dialog.token)}
          onCancel={close}
        />
      )}
    </PageFrame>
  )
}

/**
 * Whether a token has expired is taken from the view and not worked out from expiresAt, so the
 * badge and the date text agree, but a token that expires while the page is open changes only when
 * the list is fetched again. A null lastUsedAt means never used, and a null folder hides the
 * folder line.
 */
function TokenRow({ token, onRevoke }: { token: CliTokenView; onRevoke: () => void }) {
  const { t } = useTranslation('settings')
  const { name, scopes, expired, expiresAt, lastUsedAt, folder } = token
  const date = (ms: number) => formatDate(ms, DATE_AND_TIME)
  return (
    <div role="group" aria-label={name} className={rowClass}>
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <div className="flex flex-wrap items-center gap-1.5">
          <span className="truncate font-medium">{name}</span>
          {expired && <Badge tone="danger">{t('cli.expired')}</Badge>}
          {scopes.map((scope) => (
            <Badge key={scope} tone={scope === 'read-only' ? 'warning' : 'neutral'}>
              {t(SCOPE_KEYS[scope])}
            </Badge>
          ))}
        </div>
        <span className="text-sm text-muted">
          {t(expired ? 'cli.expiredAt' : 'cli.expiresAt', { date: date(expiresAt) })}
          {' · '}
          {lastUsedAt === null ? t('cli.neverUsed') : t('cli.lastUsed', { date: date(lastUsedAt) })}
        </span>
        {folder !== null && (
          <span className="truncate font-mono text-sm text-muted" title={folder}>
            {t('cli.folderShown', { folder })}
          </span>
        )}
      </div>
      <Button size="sm" variant="caution" onClick={onRevoke}>
        {t('cli.revoke')}
      </Button>
    </div>
  )
}

interface NewTokenDialogProps {
  /**
   * Empty until the status has loaded.
   */
  defaultFolder: string
  onClose: () => void
  onMade: (token: string, name: string) => void
}

function NewTokenDialog({ defaultFolder, onClose, onMade }: NewTokenDialogProps) {
  const { t } = useTranslation('settings')
  // Ids that are unique in the document: one ties the scope error to its fieldset, the other two
  // tie labels to their controls.
  const [scopesErrorId, folderId, expiryId] = [useId(), useId(), useId()]
  const form = useForm({
    values: NEW_TOKEN,
    // `every` is also true for an empty list, so one test refuses both no scope at all and
    // 'read-only' alone. ['read-only', 'hosts'] passes, because 'hosts' fails the test.
    validate: ({ name, scopes }) => ({
      name: name.trim() === '' && t('cli.nameNeeded'),
      scopes: scopes.every((scope) => scope === 'read-only') && t('cli.scopeNeeded'),
    }),
    // Uses copiesFiles and folder, which are declared further down. That works because submit is
    // called only after the render has set them; calling it during the render, above those lines,
    // would throw.
    async submit({ name, scopes, lifetime }) {
      // The lookup can't miss, because the type of lifetime comes from the same list. The folder
      // is sent only if 'sftp' is ticked and the folder isn't blank; otherwise the spread adds
      // nothing and the key is left out.
      const { token, view } = await invoke('cli.tokens.create', {
        name: name.trim(),
        scopes,
        ttlMs: LIFETIMES.find(({ value }) => value === lifetime)!.ms,
        ...(copiesFiles && folder && { folder }),
      })
      // Passes on the name from the answer, not the text typed into the form, which may have
      // spaces around it.
      onMade(token, view.name)
    },
  })
  const { values, change } = form
  const scopesField = form.check('scopes')
  // Unticking 'sftp' hides the folder field but keeps its value, so ticking it again brings the
  // folder back. Because `??` replaces only a missing value, a field that the user has emptied
  // stays empty and doesn't return to the default.
  const copiesFiles = values.scopes.includes('sftp')
  // The default may arrive only after the dialog has opened.
  const folder = (values.folder ?? defaultFolder).trim()

  // Opens at the folder now in the field, typed or default, and in the downloads folder if the
  // field is blank. Cancelling gives no path and leaves the field as it was.
  async function chooseFolder() {
    const start = folder ? { defaultPath: folder } : { startIn: 'downloads' as const }
    const path = await pickPath({ title: t('cli.folder'), directory: true, ...start })
    if (path) change({ folder: path })
  }

  // Ticking adds a scope at the end of the list, so the scopes are sent in the order of ticking
  // and not in that of CLI_SCOPES. Ticking 'run' and then 'connect' gives ['hosts', 'run',
  // 'connect'].
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('cli.newTitle')}
      description={t('cli.newBody')}
      submitLabel={t('cli.create')}
      {...form.dialog}
    >
      <TextField
        label={t('cli.name')}
        help="settings.cli.tokenName"
        required
        autoFocus
        maxLength={MAX_TOKEN_NAME}
        {...form.field('name')}
      />
      <fieldset
        ref={scopesField.registerField}
        onBlur={scopesField.onBlur}
        aria-describedby={scopesField.error ? scopesErrorId : undefined}
        className="flex flex-col gap-2"
      >
        <legend className="mb-2 text-sm font-medium">{t('cli.scopesLegend')}</legend>
        {CLI_SCOPES.map((scope) => (
          <Checkbox
            key={scope}
            label={t(SCOPE_KEYS[scope])}
            help={`settings.${SCOPE_KEYS[scope]}`}
            checked={values.scopes.includes(scope)}
            onCheckedChange={(isTicked) =>
              change({ scopes: isTicked ? [...values.scopes, scope] : values.scopes.filter((one) => one !== scope) })
            }
          />
        ))}
        {scopesField.error && (
          <ErrorText small id={scopesErrorId}>
            {scopesField.error}
          </ErrorText>
        )}
      </fieldset>
      {copiesFiles && (
        <Field htmlFor={folderId} label={t('cli.folder')} help="settings.cli.folder" hint={t('cli.folderHint')}>
          <div className="flex gap-2">
            <Input
              id={folderId}
              value={values.folder ?? defaultFolder}
              spellCheck={false}
              onChange={({ target }) => change({ folder: target.value })}
            />
            <Button onClick={() => void chooseFolder()}>{t('cli.folderChoose')}</Button>
          </div>
        </Field>
      )}
      <Field htmlFor={expiryId} label={t('cli.expiry')} help="settings.cli.expiry">
        <Select
          id={expiryId}
          options={LIFETIMES.map(({ value }) => ({ value, label: t(`cli.lifetime.${value}`) }))}
          {...form.bind('lifetime')}
        />
      </Field>
    </FormDialog>
  )
}

/** The token is shown only once, so only "Done" closes this. */
function MadeTokenDialog({ token, name, onClose }: { token: string; name: string; onClose: () => void }) {
  const { t } = useTranslation('settings')
  // The token may break at any character, so a long one stays inside the dialog, and one click
  // selects the whole of it for copying by hand. Copying leaves the dialog open, so it can be
  // repeated.
  return (
    <DialogFrame
      dismissible={false}
      onDismiss={onClose}
      title={t('cli.madeTitle', { name })}
      description={t('cli.madeBody')}
      footer={
        <>
          <Button onClick={() => void copySecret(token, t('cli.copied'))}>{t('cli.copy')}</Button>
          <Button variant="primary" onClick={onClose}>
            {t('cli.done')}
          </Button>
        </>
      }
    >
      <p className={`${codeClass} break-all select-all`}>{token}</p>
    </DialogFrame>
  )
}
