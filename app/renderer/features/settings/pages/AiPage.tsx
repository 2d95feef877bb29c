/*
 * Draws the settings page of the AI assistant, with the rows of a provider while one is set. The
 * rows save through functions applied to the stored provider, so an edit of one field keeps the
 * others. The connection test waits for those saves, notes which provider it tests and keeps the
 * report. Each render then judges that report against the provider on screen: another kind or
 * address hides it, while another model only changes its verdict.
 */
import { useMutation } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import {
  type AiProviderProblem,
  aiAddressHost,
  aiProviderProblem,
  normalizeAiBaseUrl,
} from '#core-model/ai/ai-endpoint'
import { messageOf } from '#core-model/errors'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { invoke } from '../../../bridge.ts'
import { isComposing } from '../../../commands/accelerators.ts'
import { joinSentences } from '../../../format/sentences.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Chip } from '../../../kit/controls/Chip.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { choiceRowClass, rowClass } from '../../../kit/styles.ts'
import { isAppBlocked } from '../../../state/lock.ts'
import { useAccountStatus } from '../../../state/queries.ts'
import { currentSettings } from '../../../state/settings.ts'
import { aiBaseUrlIsListenAddress, aiBaseUrlUnencrypted, newAiProvider, withAiKind } from '../ai-provider.ts'
import { useSettingsPage } from '../context.ts'
import { ChoiceRow, Row, SettingSwitch, TextFieldRow, useSettingRow } from '../rows.tsx'
import type { LabelKey } from '../tables.ts'

/**
 * A provider of null means that the feature is off. Switching it off saves null in place of the
 * whole object, so switching it on again starts from the defaults of newAiProvider.
 */
export function AiPage() {
  const { t } = useTranslation('settings')
  const { row, value: provider, save } = useSettingRow('ai.provider')
  return (
    <PageFrame title={t('categories.ai')}>
      <Group title={t('groups.assistant')}>
        <SettingSwitch settingKey="aiEnabled" />
        <SettingSwitch settingKey="ai.previewBeforeSend" description={t('ai.previewBeforeSendHint')} />
      </Group>
      <Group title={t('groups.provider')}>
        <SwitchRow
          {...row}
          help="settings.ai.enable"
          description={t('ai.enableHint')}
          value={provider !== null}
          onValueChange={(isOn) => void save(isOn ? newAiProvider() : null)}
        />
        {provider && <ProviderRows provider={provider} />}
      </Group>
    </PageFrame>
  )
}

function ProviderRows({ provider }: { provider: AiProviderConfig }) {
  const { t } = useTranslation('settings')
  const { save } = useSettingRow('ai.provider')
  /** Windows cannot tell a new key from the old one, so this counter invalidates earlier test results. */
  const [keyChanges, setKeyChanges] = useState(0)
  // "stored &&" leaves null as it is. A late save, such as a key committed while these rows
  // disappear, thus cannot create a provider out of a single field.
  const change = (fields: Partial<AiProviderConfig>) => save((stored) => stored && { ...stored, ...fields })

  return (
    <>
      <ChoiceRow
        settingKey="ai.provider.kind"
        label={t('ai.kind')}
        help="settings.ai.kind"
        value={provider.kind}
        options={[
          { value: 'anthropic', label: 'Anthropic' },
          { value: 'openai', label: 'OpenAI' },
          { value: 'server', label: t('ai.kindServer') },
        ]}
        onChange={(kind) => save((stored) => stored && withAiKind(stored, kind))}
      />
      {provider.kind === 'server' ? (
        <ServerNote />
      ) : (
        <>
          <BaseUrlRow provider={provider} onChange={(baseUrl) => change({ baseUrl })} />
          <TextFieldRow
            settingKey="ai.provider.model"
            label={t('ai.model')}
            help="settings.ai.model"
            value={provider.model}
            validate={(text) => (text.trim() === '' ? t('ai.modelMissing') : undefined)}
            onSubmit={(text) => change({ model: text.trim() })}
          />
          <ApiKeyRow
            provider={provider}
            onChange={(apiKey) => {
              // The counter is the React key of ConnectionTest, so raising it mounts a fresh one
              // without the old report.
              setKeyChanges(keyChanges + 1)
              void change({ apiKey })
            }}
          />
          <ConnectionTest key={keyChanges} provider={provider} onPickModel={(model) => void change({ model })} />
        </>
      )}
    </>
  )
}

/**
 * Takes the place of the address, model and key rows for the kind "server", which depends on the
 * account instead.
 */
function ServerNote() {
  const { t } = useTranslation('settings')
  const { data: account } = useAccountStatus()
  // Until the status is known, nothing is shown, so that the signed-out error does not flash up
  // first.
  if (!account) return null
  return (
    <div className={rowClass}>
      {account.mode === 'account' ? (
        <p className="text-muted">{t('ai.serverReady')}</p>
      ) : (
        <ErrorText>{t('ai.serverSignedOut')}</ErrorText>
      )}
    </div>
  )
}

/**
 * "model" is left out because the model row validates itself. A problem added to the type fails to
 * compile here until it has a text.
 */
const PROBLEMS: Readonly<Record<Exclude<AiProviderProblem, 'model'>, LabelKey>> = {
  'missing-url': 'ai.baseUrlMissing',
  'invalid-url': 'ai.baseUrlInvalid',
  'insecure-url': 'ai.baseUrlInsecure',
  'credentials-in-url': 'ai.baseUrlCredentials',
}

function BaseUrlRow(props: { provider: AiProviderConfig; onChange: (baseUrl: string) => unknown }) {
  const { provider, onChange } = props
  const { t } = useTranslation('settings')

  // Puts the typed address into a copy of the provider, so it is checked together with the current
  // kind before anything is saved.
  function problemOf(baseUrl: string): string | undefined {
    const problem = aiProviderProblem({ ...provider, baseUrl })
    return problem && problem !== 'model' ? t(PROBLEMS[problem]) : undefined
  }

  return (
    <TextFieldRow
      settingKey="ai.provider.baseUrl"
      label={t('ai.baseUrl')}
      help="settings.ai.baseUrl"
      description={t(noteOn(provider.baseUrl))}
      value={provider.baseUrl}
      validate={problemOf}
      onSubmit={(text) => onChange(normalizeAiBaseUrl(text))}
    />
  )
}

function noteOn(baseUrl: string): LabelKey {
  if (aiBaseUrlIsListenAddress(baseUrl)) return 'ai.baseUrlListenAddress'
  return aiBaseUrlUnencrypted(baseUrl) ? 'ai.baseUrlUnencrypted' : 'ai.baseUrlHint'
}

/** Sets a new key when the person leaves the field or its page, and never shows the stored one. */
function ApiKeyRow(props: { provider: AiProviderConfig; onChange: (apiKey: string | undefined) => void }) {
  const { provider, onChange } = props
  const { t } = useTranslation('settings')
  const [draft, setDraft] = useState('')
  const isSaved = Boolean(provider.apiKey)

  // Runs on blur, on Enter and on unmount. An empty draft changes nothing, so passing through the
  // field keeps the stored key; removing it takes the button. A draft left while the app is
  // blocked is dropped and has to be typed again.
  function commit(): void {
    const apiKey = draft.trim()
    // Cleared in every case, so the secret does not linger in the field and a blur after Enter
    // finds nothing left to save.
    setDraft('')
    // Saving waits for the end of a lock, and no secret may.
    if (apiKey !== '' && apiKey !== SECRET_PLACEHOLDER && !isAppBlocked()) onChange(apiKey)
  }
  // An effect event sees the latest draft. A plain closure in the effect below, which runs once,
  // would keep the empty draft of the first render.
  const leave = useEffectEvent(commit)
  // Only the cleanup matters: it commits when the row is removed while the field still has the
  // focus.
  useEffect(() => () => leave(), [])

  return (
    <Row
      settingKey="ai.provider.apiKey"
      label={t('ai.apiKey')}
      help="settings.ai.apiKey"
      className={choiceRowClass}
      // The key is kept when the address changes, and the next request sends it there.
      description={
        isSaved
          ? joinSentences(t('ai.apiKeySaved'), t('ai.apiKeySentTo', { host: aiAddressHost(provider.baseUrl) }))
          : t('ai.apiKeyHint')
      }
    >
      <div className="flex w-80 max-w-full items-center gap-2 @max-lg/settings:w-full">
        <Input
          type="password"
          autoComplete="off"
          spellCheck={false}
          aria-label={t('ai.apiKey')}
          placeholder={isSaved ? SECRET_PLACEHOLDER : t('ai.apiKeyNone')}
          value={draft}
          onChange={({ target }) => setDraft(target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            // An Enter that confirms an input method's composition does not end the entry.
            if (event.key === 'Enter' && !isComposing(event.nativeEvent)) commit()
          }}
        />
        {isSaved && <Button onClick={() => onChange(undefined)}>{t('ai.apiKeyRemove')}</Button>}
      </div>
    </Row>
  )
}

/** Fetches the list of models from the saved provider, and lets the person choose one. */
function ConnectionTest(props: { provider: AiProviderConfig; onPickModel: (model: string) => void }) {
  const { provider, onPickModel } = props
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const test = useMutation({
    async mutationFn() {
      // Pressing the button has just blurred a field, which saves it.
      await settled()
      // Read from the store after the wait, because the provider in the props may predate the
      // save. Taken before the request, so that an edit made during the test no longer matches the
      // report.
      const testedFor = aiTestKey(currentSettings()['ai.provider'])
      // Turns a rejected call into a report, so that a failure is shown in the same notice as the
      // other results.
      const failed = (error: unknown): AiTestReport => ({
        status: 'failed',
        models: [],
        url: '',
        detail: messageOf(error),
      })
      return { testedFor, report: await invoke('ai.test').catch(failed) }
    },
  })

  return (
    <Row label={t('ai.test.label')} description={t('ai.test.hint')}>
      <Button busy={test.isPending} onClick={() => test.mutate()}>
        {t(test.isPending ? 'ai.test.busy' : 'ai.test.button')}
      </Button>
      {test.data && <Report {...test.data} provider={provider} onPickModel={onPickModel} />}
    </Row>
  )
}

function Report(props: {
  report: AiTestReport
  testedFor: string
  provider: AiProviderConfig
  onPickModel: (model: string) => void
}) {
  const { report, testedFor, provider, onPickModel } = props
  const { t } = useTranslation('settings')
  const modelsId = useId()
  // Worked out at each render, so choosing a model below updates the notice without another
  // request.
  const status = statusNow(report, testedFor, provider)
  if (!status) return null
  const { url, models, detail, hint } = report
  // Trimmed as in statusNow, so that the selected chip and the verdict agree.
  const model = provider.model.trim()
  const tone = TEST_TONE[status]
  return (
    <div className="flex w-full flex-col gap-3 pb-1">
      <Notice tone={tone}>
        <p>{t(`ai.test.status.${status}`, { model, url })}</p>
        {status === 'unreachable' && hint && <p>{t(`ai.test.reach.${hint}`)}</p>}
        {detail && tone !== 'info' && <p className="text-muted">{detail}</p>}
      </Notice>
      {models.length > 0 && (
        <div role="group" aria-labelledby={modelsId} className="flex flex-col gap-2">
          <p id={modelsId} className="text-sm text-muted">
            {t('ai.test.models')}
          </p>
          <div className="flex max-h-48 flex-wrap gap-1.5 overflow-y-auto">
            {models.map((name) => (
              <Chip key={name} selected={name === model} onClick={() => onPickModel(name)}>
                {name}
              </Chip>
            ))}
          </div>
        </div>
      )}
    </div>
  )
}

/**
 * Derived from the answer of the "ai.test" channel: a status added there fails to compile until
 * TEST_TONE covers it.
 */
type AiTestReport = InvokeAnswer<'ai.test'>
type AiTestStatus = AiTestReport['status']

/**
 * Besides colouring the notice, "danger" marks the results that choosing another model cannot
 * change; statusNow relies on this.
 */
const TEST_TONE: Readonly<Record<AiTestStatus, 'info' | 'warning' | 'danger'>> = {
  ok: 'info',
  'ok-unlisted': 'info',
  'no-model': 'warning',
  'model-missing': 'warning',
  unauthorized: 'danger',
  'not-ai': 'danger',
  unreachable: 'danger',
  timeout: 'danger',
  failed: 'danger',
  'not-configured': 'danger',
}

/** Identifies what was tested. Without the model, since the report lists all models. */
const aiTestKey = (provider: AiProviderConfig | null): string =>
  provider ? `${provider.kind}|${provider.baseUrl}|${provider.apiKey ?? ''}` : ''

/** The report's result for the provider on screen; undefined if another provider was tested. */
function statusNow(
  { status, models }: AiTestReport,
  testedFor: string,
  provider: AiProviderConfig,
): AiTestStatus | undefined {
  // The report is hidden, not discarded: going back to the tested address shows it again.
  if (testedFor !== aiTestKey(provider)) return undefined
  // Without a list there is nothing to compare the model with, so the reported status stands.
  if (models.length === 0 || TEST_TONE[status] === 'danger') return status
  const model = provider.model.trim()
  if (model === '') return 'no-model'
  // If the test listed "a" and "b" and reported "no-model", picking "b" makes this "ok", and
  // typing "c" makes it "model-missing".
  return models.includes(model) ? 'ok' : 'model-missing'
}
