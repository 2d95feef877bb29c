/*
 * Checks a host draft against the linked ssh_config file and returns messages keyed by field.
 * Drafts outside the linked group pass without errors.
 */
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import type { Host } from '#core-model/hosts/hosts'
import { FILE_KEYS, isPattern } from '#core-model/hosts/ssh-config'
import { i18n } from '../../../../i18n/i18n.ts'
import { linkedGroupId, linkedHost, shortPath } from '../../../../state/ssh-config-link.ts'
import type { Errors } from '../config/validation.ts'
import type { HostDraft } from './draft.ts'

/**
 * Values that the linked ssh_config file cannot hold. Saving them would succeed, but the link would undo it a moment
 * later.
 */
export function linkErrors(
  draft: HostDraft,
  opened: Pick<Host, 'id' | 'config'>,
  link: SshConfigLinkState | undefined,
): Errors {
  if (!link || draft.parentGroupId !== linkedGroupId(link)) return {}
  const entry = linkedHost(link, opened.id)
  // For a read-only entry just the file-backed keys that differ from the opened config get an
  // error, so the other fields can still be edited.
  if (entry?.readOnly) {
    const changed = FILE_KEYS.filter((key) => JSON.stringify(draft.config[key]) !== JSON.stringify(opened.config[key]))
    const message = i18n.t('hosts:sshConfig.errors.readOnly', { file: shortPath(link, entry.file) })
    return Object.fromEntries(changed.map((key) => [key, message]))
  }
  const label = draft.label.trim()
  if (isPattern(label)) return { label: i18n.t('hosts:sshConfig.errors.pattern') }
  // The host's own alias does not count, so saving without a rename passes. Derived aliases do not
  // block a label either.
  const isTaken = link.hosts.some(({ hostId, alias, derived }) => alias === label && !derived && hostId !== opened.id)
  return isTaken ? { label: i18n.t('hosts:sshConfig.errors.taken') } : {}
}
