/*
 * Edits a group's cloud sync settings in a draft that the caller owns, and holds the functions
 * that fill, check and store it. `initialCloudDraft` creates the draft, the fields patch it
 * through `onChange`, `cloudDraftErrors` checks it, and `cloudSyncFromDraft` turns it into the
 * group's config. Credentials take a path of their own: `saveCloudCredentials` sends them over the
 * bridge under the group's id, so a new group needs its id first. Saving and clearing them both
 * invalidate the status query, which the badge and the sync button read.
 */
import { skipToken, useMutation, useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { AWS_REGION_RE, CloudSyncConfig, type Group } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Switch } from '../../../kit/controls/Switch.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { queryClient } from '../../../state/queries.ts'
import { syncCloudGroup } from '../find/cloud-sync.ts'
import type { ConfigEdit } from './config/context.ts'
import type { Errors } from './config/draft.ts'

interface CloudSyncSectionProps {
  draft: CloudDraft
  onChange: (patch: Partial<CloudDraft>) => void
  check: ConfigEdit['form']['check']
  /** The stored group; undefined for a new one. */
  group: Group | undefined
}

/**
 * Used until the provider list arrives, so that the select already has an option for the default
 * provider of a new draft.
 */
const UNTIL_LISTED = [{ id: 'aws-ec2', name: 'AWS EC2', available: true }] as const

/**
 * Whether a sync can be started depends on the stored group as well as the draft: `SyncNow`
 * appears only if sync is on in both, and so not right after the switch is turned on for the first
 * time.
 */
export function CloudSyncSection(props: CloudSyncSectionProps) {
  const { draft, onChange, group } = props
  const { t } = useTranslation('hosts')
  return (
    <section className="flex flex-col gap-3 border-t pt-4">
      <div {...helpScope} className="flex items-start gap-4">
        <div className="flex min-w-0 flex-1 flex-col gap-0.5">
          <div className="flex items-center gap-1.5">
            <h3 className={sectionTitleClass}>{t('cloud.title')}</h3>
            <InfoTip help="group.cloudEnable" label={t('cloud.enable')} />
          </div>
          <HelpText>{t('cloud.hint')}</HelpText>
        </div>
        <Switch
          aria-label={t('cloud.enable')}
          checked={draft.enabled}
          onCheckedChange={(enabled) => onChange({ enabled })}
        />
      </div>
      {draft.enabled && (
        <>
          <SourceFields {...props} />
          <Credentials {...props} />
          {group?.cloudSync?.enabled && <SyncNow groupId={group.id} />}
        </>
      )}
    </section>
  )
}

function SourceFields({ draft, onChange, check }: CloudSyncSectionProps) {
  const { t } = useTranslation('hosts')
  const { data: providers = UNTIL_LISTED } = useQuery({
    queryKey: ['cloud', 'providers'],
    queryFn: () => invoke('cloud.providers.list'),
  })
  // The text as typed, kept apart from the draft's number. Undefined means that the field shows
  // the draft.
  const [minutesText, setMinutesText] = useState<string>()

  function typeMinutes(text: string): void {
    setMinutesText(text)
    const refreshMinutes = Number(text)
    // Text that the schema rejects stays visible but does not reach the draft. With 60 in the
    // draft, input that parses to NaN is shown until the field loses focus, and then 60 returns.
    if (CloudSyncConfig.shape.refreshMinutes.safeParse(refreshMinutes).success) onChange({ refreshMinutes })
  }

  return (
    <>
      <FieldRow>
        <Field label={t('cloud.provider')} htmlFor="cloud-provider" help="group.cloudProvider">
          <Select
            id="cloud-provider"
            value={draft.provider}
            onValueChange={(provider) => onChange({ provider })}
            options={providers.map(({ id, name, available }) => ({
              value: id,
              label: available ? name : t('cloud.providerSoon', { name }),
              disabled: !available,
            }))}
          />
        </Field>
        <TextField
          label={t('cloud.region')}
          help="group.cloudRegion"
          hint={t('cloud.regionHint')}
          placeholder="us-east-1"
          spellCheck={false}
          value={draft.region}
          onValueChange={(region) => onChange({ region: region.trim() })}
          {...check('region')}
        />
      </FieldRow>
      <FieldRow>
        <TextField
          label={t('cloud.filter')}
          help="group.cloudFilter"
          placeholder="web-*"
          spellCheck={false}
          value={draft.filter}
          onValueChange={(filter) => onChange({ filter })}
          {...check('filter')}
        />
        <Field label={t('cloud.refresh')} htmlFor="cloud-refresh" help="group.cloudRefresh">
          <NumberField
            id="cloud-refresh"
            min={1}
            max={1440}
            value={minutesText ?? String(draft.refreshMinutes)}
            onValueChange={typeMinutes}
            onBlur={() => setMinutesText(undefined)}
          />
        </Field>
      </FieldRow>
    </>
  )
}

function Credentials({ draft, onChange, check, group }: CloudSyncSectionProps) {
  const { t } = useTranslation('hosts')
  // A new group has no id yet, so this is false and the badge says that credentials are missing.
  const isStored = useCloudCredentialStatus(group?.id)
  // Shown as the placeholder of the key id and the secret, to tell that leaving them empty keeps
  // what is stored. The session token has no such hint.
  const keep = isStored ? t('cloud.keepSaved') : undefined
  // Ties a text field to the draft entry of the same name, along with its label and its error. The
  // patch has this one key, so typing in one field leaves the others as they are.
  const bound = (name: 'accessKeyId' | 'secretAccessKey' | 'sessionToken') => ({
    label: t(`cloud.${name}`),
    value: draft[name],
    onValueChange: (text: string) => onChange({ [name]: text }),
    ...check(name),
  })
  return (
    <div role="group" aria-label={t('cloud.credentials')} className="flex flex-col gap-3 rounded-lg border p-3">
      <div className="flex flex-col gap-0.5">
        <div className="flex items-center justify-between gap-2">
          <h4 className="font-semibold">{t('cloud.credentials')}</h4>
          <Badge tone={isStored ? 'primary' : 'neutral'}>
            {t(isStored ? 'cloud.credentialsSaved' : 'cloud.credentialsMissing')}
          </Badge>
        </div>
        <HelpText>{t('cloud.credentialsHint')}</HelpText>
      </div>
      <TextField
        {...bound('accessKeyId')}
        help="group.cloudAccessKeyId"
        spellCheck={false}
        placeholder={keep ?? 'AKIA…'}
      />
      <TextField {...bound('secretAccessKey')} help="group.cloudSecretAccessKey" type="password" placeholder={keep} />
      <TextField {...bound('sessionToken')} help="group.cloudSessionToken" type="password" />
      {group && isStored && (
        <Button
          size="sm"
          variant="caution"
          className="self-start"
          onClick={() => void attempt(() => clearCloudCredentials(group.id))}
        >
          {t('cloud.clearCredentials')}
        </Button>
      )}
    </div>
  )
}

function SyncNow({ groupId }: { groupId: string }) {
  const { t } = useTranslation('hosts')
  // The button stays disabled until the status confirms stored credentials, which includes the
  // time while it loads.
  const { configured: isStored, refreshedAt: at } = useCloudStatus(groupId)
  // The text that a finished sync returns takes the place of the last refresh date.
  const sync = useMutation({ mutationFn: () => syncCloudGroup(groupId) })
  return (
    <div className="flex items-center gap-3">
      <Button disabled={!isStored} busy={sync.isPending} onClick={() => sync.mutate()}>
        {t(sync.isPending ? 'cloud.syncing' : 'cloud.syncNow')}
      </Button>
      <HelpText>
        {sync.data ?? (at !== undefined && t('cloud.lastRefresh', { date: formatDate(at, DATE_AND_TIME) }))}
      </HelpText>
    </div>
  )
}

/** Windows never get stored credentials: their three fields start empty, and stay unchanged if left empty. */
export type CloudDraft = ReturnType<typeof initialCloudDraft>

/**
 * In minutes, for groups that have no stored interval.
 */
const DEFAULT_REFRESH_MINUTES = 60

/**
 * The form edits a single region. If several are stored, only the first is shown, and saving a
 * valid one writes a list with just that region.
 */
export const initialCloudDraft = (stored: CloudSyncConfig | undefined) => ({
  enabled: stored?.enabled ?? false,
  provider: stored?.provider ?? 'aws-ec2',
  region: stored?.regions?.[0] ?? '',
  filter: stored?.filter ?? '',
  refreshMinutes: stored?.refreshMinutes ?? DEFAULT_REFRESH_MINUTES,
  accessKeyId: '',
  secretAccessKey: '',
  sessionToken: '',
})

/** `isSupplied`: syncing works without new credentials. */
export function cloudDraftErrors(draft: CloudDraft, isSupplied: boolean): Errors {
  // With sync off no field is checked, so a half-filled form does not stand in the way of turning
  // it off.
  if (!draft.enabled) return { filter: undefined }
  const [hasId, hasSecret] = [draft.accessKeyId.trim() !== '', draft.secretAccessKey !== '']
  const incomplete = i18n.t('hosts:cloud.errors.credentialsIncomplete')
  // Missing credentials are an error only if there are none to fall back on.
  const required = isSupplied ? undefined : i18n.t('hosts:cloud.errors.credentialsRequired')
  // The error goes to the field that is lacking: a secret without an id marks the id, an id
  // without a secret marks the secret. With both empty, at most the id is marked, so the same
  // message does not appear twice.
  return {
    region: AWS_REGION_RE.test(draft.region) ? undefined : i18n.t('hosts:cloud.errors.region'),
    filter: undefined,
    accessKeyId: hasId ? undefined : hasSecret ? incomplete : required,
    secretAccessKey: hasId && !hasSecret ? incomplete : undefined,
  }
}

/** Turning sync off keeps its settings. */
export function cloudSyncFromDraft(
  draft: CloudDraft,
  stored: CloudSyncConfig | undefined,
): CloudSyncConfig | undefined {
  // A group that never had sync stays without a config instead of getting a disabled one.
  if (!draft.enabled && !stored) return undefined
  const { enabled, provider, region, refreshMinutes } = draft
  // Starts from the stored config, so settings without a field here survive. A region that does
  // not match is left out and the stored list stays; this can occur while sync is off, because the
  // region is not checked then.
  const config = {
    ...stored,
    enabled,
    provider,
    refreshMinutes,
    ...(AWS_REGION_RE.test(region) && { regions: [region] }),
  }
  // The spread above has already copied the stored filter, so an emptied field must delete it
  // explicitly.
  if (draft.filter.trim()) config.filter = draft.filter.trim()
  else delete config.filter
  return config
}

export async function saveCloudCredentials(groupId: string, draft: CloudDraft): Promise<void> {
  const { enabled, secretAccessKey, sessionToken, region } = draft
  const accessKeyId = draft.accessKeyId.trim()
  // Without both the id and the secret nothing is sent, which is how empty fields leave stored
  // credentials unchanged. A session token alone is not sent either.
  if (!enabled || !accessKeyId || !secretAccessKey) return
  // Spreading an empty string adds no keys, so without a token the call has no `sessionToken` at
  // all.
  const token = sessionToken && { sessionToken }
  await invoke('cloud.credentials.set', { groupId, accessKeyId, secretAccessKey, region, ...token })
  // Must follow the finished call, or the refetch could still read the old status. If the call
  // fails, the error goes to the caller and this step is skipped.
  await refreshStatus(groupId)
}

/**
 * Removes the credentials at once, independent of whether the draft is saved later. Errors reach
 * the `attempt` around the button's call.
 */
async function clearCloudCredentials(groupId: string): Promise<void> {
  await invoke('cloud.credentials.clear', { groupId })
  await refreshStatus(groupId)
}

/** Whether this device has credentials for the group. */
export const useCloudCredentialStatus = (groupId: string | undefined): boolean => useCloudStatus(groupId).configured

function useCloudStatus(groupId: string | undefined) {
  // `skipToken` keeps the query from running while there is no group id to ask about.
  const { data } = useQuery({
    queryKey: statusKey(groupId),
    queryFn: groupId ? () => invoke('cloud.credentials.status', { groupId }) : skipToken,
  })
  // Loading, a failed first read and a missing group all look like "not configured", so callers
  // need no separate case for them.
  return data ?? { configured: false, refreshedAt: undefined }
}

const statusKey = (groupId: string | undefined) => ['cloud', 'credentials', groupId]
/**
 * Marks only this group's status as stale and refetches it where it is on screen; the provider
 * list has another key and is not touched.
 */
const refreshStatus = (groupId: string) => queryClient.invalidateQueries({ queryKey: statusKey(groupId) })
