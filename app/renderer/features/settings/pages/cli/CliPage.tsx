/*
 * Settings page for command-line access: it shows how to set the client up, lists the tokens and
 * lets the user create or revoke one. Two queries feed it, one for the status and one for the
 * token list, and a single `dialog` value decides which dialog is open. Creating leads from the
 * form through `onMade` to the dialog that shows the token, and revoking leads through a
 * confirmation. Both end in a refetch instead of an edit of the cached list, so the rows show what
 * `cli.tokens.list` answers.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CliTokenView } from '#contract/ipc/views/cli'
import { TOKEN_PREFIX } from '#core-model/settings/cli-tokens'
import { invoke } from '../../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { CodeBlock } from '../../../../kit/display/CodeBlock.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { SectionHeader } from '../../../../kit/display/SectionHeader.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { MadeTokenDialog, NewTokenDialog } from './TokenDialogs.tsx'
import { SCOPE_KEYS } from './scopes.ts'

/**
 * The ellipsis stands where the rest of a token goes, so the sample never shows a real one. The
 * prefix comes from the shared constant and changes along with it.
 */
const EXAMPLE = `export VELMARCH_TOKEN=${TOKEN_PREFIX}…
velmarch-cli hosts
velmarch-cli help`

/** The only place that holds the token itself, from its creation until "Done". */
type OpenDialog =
  | { kind: 'new' }
  | { kind: 'made'; token: string; name: string }
  | { kind: 'revoke'; token: CliTokenView }

export function CliPage() {
  const { t } = useTranslation('settings')
  // `status` is undefined while the query is pending and also after it has failed. The setup
  // section therefore shows neither the command nor the "no command" text while pending, and falls
  // back to that text after a failure.
  const { data: status, isPending: isStatusPending } = useQuery({
    queryKey: ['cli.status'],
    queryFn: () => invoke('cli.status'),
  })
  // Kept as a whole because the retry button, `revoke` and `onMade` all call its `refetch`. Error
  // and data are tested separately: when a refetch fails after an earlier success, the query still
  // holds the old rows, and the failure appears above them.
  const tokens = useQuery({ queryKey: ['cli.tokens'], queryFn: () => invoke('cli.tokens.list') })
  // Undefined means that no dialog is open. One value for all three kinds means that opening one
  // replaces the other, and that `close` drops a token held in the "made" state.
  const [dialog, setDialog] = useState<OpenDialog>()
  const close = () => setDialog(undefined)

  // Runs after the confirmation. The dialog closes before the request starts, so it can't be
  // confirmed a second time while the request is under way.
  function revoke({ id }: CliTokenView) {
    close()
    // Refreshed even after an error, because another window may have revoked it.
    void attempt(() => invoke('cli.tokens.revoke', { id })).then(() => tokens.refetch())
  }

  return (
    <PageFrame title={t('categories.cli')}>
      <p className="text-muted">{t('cli.hint')}</p>
      <section className="flex flex-col gap-3">
        <SectionHeader title={t('cli.setupTitle')} />
        {status?.error && <Notice tone="warning">{t('cli.notListening', { reason: status.error })}</Notice>}
        {status?.command ? (
          <>
            <p>{t('cli.setupBody')}</p>
            <CodeBlock>{status.command}</CodeBlock>
            <p>{t('cli.setupNode')}</p>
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
            // The token goes into the dialog state first, which replaces the form. The refetch
            // then brings the new row in behind the dialog without holding it back.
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
 * Draws one token from its view. `expired` is taken as given and not worked out from `expiresAt`,
 * so a token that runs out while the page is open keeps its label until the list is fetched again.
 * The button only reports the click; the confirmation belongs to the page.
 */
function TokenRow({ token, onRevoke }: { token: CliTokenView; onRevoke: () => void }) {
  const { t } = useTranslation('settings')
  // `lastUsedAt` and `folder` are compared with null further down instead of being tested for
  // truth, so a time of 0 would still be shown as a date.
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
