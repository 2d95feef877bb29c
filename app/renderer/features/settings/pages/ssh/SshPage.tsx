/*
 * Gathers the settings for SSH connections, the agent and, in an advanced section, the algorithms.
 * Most rows are bound to a setting by key alone. Two rows also describe the actual state behind
 * their switch: one tells what the linked SSH config yielded, the other whether the system
 * accepted the app as the handler for links.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { useSetting } from '../../../../state/settings.ts'
import { useSshConfigLink } from '../../../../state/ssh-config-link.ts'
import { CONNECT_TIMEOUT_SECONDS } from '../../presets.ts'
import { AdvancedSection } from '../../rows/AdvancedSection.tsx'
import { KnownHostsRow } from '../../rows/KnownHostsRow.tsx'
import { SettingChoice, SettingSwitch } from '../../rows/SettingRows.tsx'
import { SshAgentGroup } from './SshAgentGroup.tsx'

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

/**
 * Combines the setting with the state of the link, which can lag behind it or be absent, so both
 * must say it is on before any result is described.
 */
function ConfigLinkRow() {
  const { t } = useTranslation('settings')
  const isOn = useSetting('ssh.configLink')
  const link = useSshConfigLink()

  // The order matters: an error is reported ahead of an empty list, since a failed read may leave
  // no hosts either and would then look like a missing config.
  function describe(): string {
    if (!isOn || !link?.enabled) return t('ssh.configLinkHint')
    const { error, hosts, path } = link
    if (error) return t('ssh.configLinkError', { error })
    if (hosts.length === 0) return t('ssh.configLinkMissing', { path })
    // Derived hosts are left out of the count: three hosts of which one is derived give a count of
    // 2.
    return t('ssh.configLinkOn', { count: hosts.filter(({ derived }) => !derived).length, path })
  }

  return <SettingSwitch settingKey="ssh.configLink" description={describe()} />
}

/**
 * Turning the switch on does not prove that links arrive here, so the registration is asked for
 * separately and a refusal replaces the usual hint.
 */
function HandleLinksRow() {
  const { t } = useTranslation('settings')
  const isOn = useSetting('links.handleSsh')
  // The setting is part of the key, so flipping the switch asks again. With a gcTime of 0 the
  // answer is dropped once the row is unmounted, and a later visit does not start from an old
  // status.
  const { data } = useQuery({
    queryKey: ['links.status', isOn],
    queryFn: () => invoke('links.status'),
    gcTime: 0,
  })
  // Compares with false because data is undefined until an answer arrives; a plain negation would
  // show a refusal while loading. With the switch off, not being registered is expected and not
  // reported.
  const isRefused = isOn && data?.registered === false
  return (
    <SettingSwitch
      settingKey="links.handleSsh"
      description={t(isRefused ? 'ssh.handleLinksNotRegistered' : 'ssh.handleLinksHint')}
    />
  )
}
