/*
 * Shows the SSH settings, and explains beneath some of them what the current choice amounts to on
 * this computer. The rows for the config link and for SSH links compare the setting with the
 * reported status. The agent group joins three things: the saved source and path, a query that
 * detects which agents exist, and a test run on demand. Saving a path changes the query's key and
 * a finished test fetches it again, so the status follows both. A test result is dropped as soon
 * as the source or the path is submitted anew, because it would describe another agent.
 */
import { type UseMutationResult, keepPreviousData, useMutation, useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { agentPathProblem } from '#core-model/keys/agents'
import { invoke, platform } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { rowClass } from '../../../kit/styles.ts'
import { currentSettings, useSetting } from '../../../state/settings.ts'
import { useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { useSettingsPage } from '../context.ts'
import { CONNECT_TIMEOUT_SECONDS } from '../presets.ts'
import {
  AdvancedSection,
  ChoiceRow,
  KnownHostsRow,
  SettingChoice,
  SettingSwitch,
  TextFieldRow,
  useSettingRow,
} from '../rows.tsx'

export function SshPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.ssh')}>
      <Group title={t('groups.connecting')}>
        <SettingChoice settingKey="ssh.connectTimeoutSec" {...CONNECT_TIMEOUT_SECONDS(t)} />
        <SettingSwitch settingKey="ssh.autoReconnect" />
        <SettingChoice
          settingKey="ssh.hostKeyPolicy"
          description={t('ssh.hostKeyPolicyHint')}
          options={[
            { value: 'ask', label: t('ssh.hostKeyPolicyAsk') },
            { value: 'strict', label: t('ssh.hostKeyPolicyStrict') },
          ]}
        />
        <SettingChoice
          settingKey="ssh.agentForwarding"
          description={t('ssh.agentForwardingHint')}
          options={[
            { value: 'off', label: t('ssh.agentForwardingOff') },
            { value: 'auth-key', label: t('ssh.agentForwardingAuthKey') },
            { value: 'all-keys', label: t('ssh.agentForwardingAllKeys') },
          ]}
        />
        <ConfigLinkRow />
        <SettingSwitch settingKey="hosts.reachability" description={t('ssh.reachabilityHint')} />
        <HandleLinksRow />
        <KnownHostsRow />
      </Group>
      <SshAgentGroup />
      <AdvancedSection category="ssh">
        <SettingSwitch settingKey="ssh.legacyAlgorithms" description={t('ssh.legacyAlgorithmsHint')} />
        <SettingSwitch settingKey="ssh.pqc" />
      </AdvancedSection>
    </PageFrame>
  )
}

function ConfigLinkRow() {
  const { t } = useTranslation('settings')
  const isOn = useSetting('ssh.configLink')
  const link = useSshConfigLink()

  // The first case that applies wins: switched off or no enabled link yet, then an error, then no
  // hosts, then the count. The setting and the link are both checked, as the link's state can lag
  // behind the switch.
  function describe(): string {
    if (!isOn || !link?.enabled) return t('ssh.configLinkHint')
    const { error, hosts, path } = link
    if (error) return t('ssh.configLinkError', { error })
    if (hosts.length === 0) return t('ssh.configLinkMissing', { path })
    // Derived hosts are left out of the number, so 5 hosts of which 2 are derived are reported as
    // 3. If all are derived the text says 0, since the case above looks at the whole list.
    return t('ssh.configLinkOn', { count: hosts.filter(({ derived }) => !derived).length, path })
  }

  return <SettingSwitch settingKey="ssh.configLink" description={describe()} />
}

function HandleLinksRow() {
  const { t } = useTranslation('settings')
  const isOn = useSetting('links.handleSsh')
  // The setting is part of the key, so flipping the switch asks for the status again. With a
  // `gcTime` of 0 the answer is dropped once the row is gone, and a later visit doesn't start from
  // an old one.
  const { data } = useQuery({
    queryKey: ['links.status', isOn],
    queryFn: () => invoke('links.status'),
    gcTime: 0,
  })
  // Only an explicit `false` counts. While the answer is loading `data` is undefined, and the
  // ordinary hint is shown instead of a premature warning.
  const isRefused = isOn && data?.registered === false
  return (
    <SettingSwitch
      settingKey="links.handleSsh"
      description={t(isRefused ? 'ssh.handleLinksNotRegistered' : 'ssh.handleLinksHint')}
    />
  )
}

/**
 * The first entry of each pair is the stored value and also the `source` by which a probe is
 * found.
 */
const SOURCES = [
  ['system', 'ssh.agentSourceSystem'],
  ['1password', 'ssh.agentSource1Password'],
  ['bitwarden', 'ssh.agentSourceBitwarden'],
  ['custom', 'ssh.agentSourceCustom'],
] as const

function SshAgentGroup() {
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const source = useSettingRow('ssh.agentSource')
  const path = useSettingRow('ssh.agentPath')
  // The call itself takes no path. The path is in the key so that saving another one runs the
  // detection again. Meanwhile the earlier probes stay in place, which keeps the status and the
  // option labels from flickering.
  const { data: probes, refetch } = useQuery({
    queryKey: ['sshAgent.detect', path.value],
    queryFn: () => invoke('sshAgent.detect'),
    placeholderData: keepPreviousData,
    gcTime: 0,
  })
  const test = useMutation({
    async mutationFn() {
      // Pressing the button has just blurred the path field, which saves which agent is meant.
      await settled()
      // Read at this moment and not from `source.value`, which belongs to the render in which the
      // button was pressed. The path field may have switched the source to `custom` since then.
      return invoke('sshAgent.test', { source: currentSettings()['ssh.agentSource'] })
    },
    // Runs after a failed test as well, as an agent may have started or stopped since the last
    // detection.
    onSettled: () => void refetch(),
  })
  const probeOf = (wanted: string) => probes?.find((probe) => probe.source === wanted)

  // Gives no text until a probe for the chosen source is there. A probe that is unset or has no
  // path gets a text that depends only on whether the source is `custom`.
  function status(): string | undefined {
    const probe = probeOf(source.value)
    if (!probe) return undefined
    if (probe.state !== 'unset' && probe.path !== null) return t(`ssh.agentState.${probe.state}`, { path: probe.path })
    return t(source.value === 'custom' ? 'ssh.agentUnsetCustom' : 'ssh.agentUnsetSystem')
  }

  // An empty path is no error here, because `submitPath` stores it as null.
  function problemOf(text: string): string | undefined {
    const problem = agentPathProblem(text, platform())
    return problem && problem !== 'empty' ? t(`ssh.agentPathProblem.${problem}`) : undefined
  }

  // Typing a path implies the custom source, so that is saved along with it unless it is chosen
  // already. Clearing the path leaves the source alone. The field gets only the result of saving
  // the path; the source is saved without being waited for.
  function submitPath(text: string) {
    test.reset()
    const saved = path.save(text.trim() || null)
    if (text.trim() && source.value !== 'custom') void source.save('custom')
    return saved
  }

  return (
    <Group title={t('groups.sshAgent')}>
      <SettingSwitch settingKey="ssh.systemAgent" description={t('ssh.systemAgentHint')} />
      <ChoiceRow
        {...source.row}
        description={status()}
        value={source.value}
        options={SOURCES.map(([value, name]) => ({
          value,
          label: probeOf(value)?.state === 'found' ? t('ssh.agentOptionRunning', { name: t(name) }) : t(name),
        }))}
        onChange={(chosen) => {
          test.reset()
          return source.save(chosen)
        }}
      />
      <TextFieldRow
        {...path.row}
        description={t('ssh.agentPathHint')}
        value={path.value ?? ''}
        placeholder={
          platform() === 'win32' ? String.raw`\\.\pipe\openssh-ssh-agent` : '/run/user/1000/ssh-agent.socket'
        }
        validate={problemOf}
        onSubmit={submitPath}
      />
      <div className={rowClass}>
        <Button busy={test.isPending} className="self-start" onClick={() => test.mutate()}>
          {t(test.isPending ? 'ssh.agentTesting' : 'ssh.agentTest')}
        </Button>
        <div role="status" className="min-w-0 flex-1 text-sm/5 wrap-anywhere select-text">
          <TestResult {...test} />
        </div>
      </div>
    </Group>
  )
}

/**
 * Gets the whole mutation spread into it and uses two fields. The error is checked first, and with
 * neither an error nor data, before the first test or after a reset, nothing is shown.
 */
function TestResult({ data, error }: Pick<UseMutationResult<InvokeAnswer<'sshAgent.test'>>, 'data' | 'error'>) {
  const { t } = useTranslation('settings')
  if (error) return <p className="text-danger">{t('ssh.agentTestFailed', { error: messageOf(error) })}</p>
  if (!data) return null
  const path = data.path ?? ''
  if (data.keys.length === 0) return <p>{t('ssh.agentTestNoKeys', { path })}</p>
  // The position serves as the key, as nothing here guarantees that fingerprints differ, and the
  // list is replaced as a whole by the next test.
  return (
    <>
      <p>{t('ssh.agentTestKeys', { count: data.keys.length, path })}</p>
      <ul>
        {data.keys.map(({ fingerprint, keyType, comment }, place) => (
          <li key={place} className="text-muted">
            <span className="font-mono text-text">{fingerprint}</span> {keyType} {comment}
          </li>
        ))}
      </ul>
    </>
  )
}
