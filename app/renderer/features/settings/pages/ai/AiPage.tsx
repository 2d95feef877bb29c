/*
 * Shows the assistant switches and the setup of the AI provider, which is a single stored setting:
 * null for none, or an object with kind, address, model and key. The child rows get the provider
 * as a prop and hand back single fields, which are merged into the stored object here. The server
 * kind needs none of those fields, so a note about the account replaces the rows. The connection
 * test sits last and can write the model it was asked to pick.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { useAccountStatus } from '../../../../state/queries.ts'
import { newAiProvider, withAiKind } from '../../ai-provider.ts'
import { ChoiceRow } from '../../rows/ChoiceRow.tsx'
import { SettingSwitch, useSettingRow } from '../../rows/SettingRows.tsx'
import { TextFieldRow } from '../../rows/TextFieldRow.tsx'
import { ApiKeyRow } from './ApiKeyRow.tsx'
import { BaseUrlRow } from './BaseUrlRow.tsx'
import { ConnectionTest } from './ConnectionTest.tsx'

export function AiPage() {
  const { t } = useTranslation('settings')
  // The switch is on exactly while this value is not null. Turning it off saves null, so the
  // address, model and key leave the setting together; turning it on starts from what
  // `newAiProvider()` returns.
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
  // The updater merges into the stored value it is handed, not into the provider of this render,
  // so two fields saved shortly after each other do not undo one another. With `{ baseUrl: 'a',
  // model: 'm' }` stored, changing the model to `n` keeps `a`. If the provider has been switched
  // off meanwhile, null stays null.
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
              // The counter is the React key of `ConnectionTest`. Going from 0 to 1 unmounts the
              // old instance with its result and mounts one without any. Removing the key counts
              // too.
              setKeyChanges(keyChanges + 1)
              // On removal `apiKey` is undefined, and the spread in `change` writes that over the
              // stored key.
              void change({ apiKey })
            }}
          />
          <ConnectionTest key={keyChanges} provider={provider} onPickModel={(model) => void change({ model })} />
        </>
      )}
    </>
  )
}

function ServerNote() {
  const { t } = useTranslation('settings')
  const { data: account } = useAccountStatus()
  // Until the account status has arrived nothing is shown; otherwise a signed-in person would
  // briefly see the signed-out error.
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
