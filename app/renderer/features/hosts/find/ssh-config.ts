import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { missingKeyFiles } from '#core-model/records/unread-keys'
import { invoke } from '../../../bridge.ts'
import { navigateTo } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { toast, withBusyToast } from '../../../kit/layers/toast.ts'
import { requestIntent } from '../../../state/intents.ts'

type Report = InvokeAnswer<'import.commit'>

const t = i18n.getFixedT(null, 'hosts')

/** In one step: hosts that are saved already only get what they lack. The outcome is a toast, a failure too. */
export async function importSshConfig(targetVaultId: string): Promise<void> {
  const path = await pickPath({ title: t('import.choose') })
  if (!path) return
  try {
    announce(await withBusyToast(t('import.running'), () => importFile(path, targetVaultId)))
  } catch (error) {
    toast({ title: t('import.failed', { message: messageOf(error) }), variant: 'error' })
  }
}

async function importFile(path: string, targetVaultId: string): Promise<Report> {
  const { previewId, conflicts } = await invoke('import.preview', { kind: 'ssh_config', path })
  const perConflict = Object.fromEntries(conflicts.map(({ draftId }) => [draftId, 'skip' as const]))
  return invoke('import.commit', { previewId, choices: { perConflict, targetVaultId } })
}

function announce(report: Report): void {
  const title = importSummary(report)
  const files = missingKeyFiles(report.warnings)
  if (files.length === 0) return void toast({ title, variant: 'success' })
  toast({
    title,
    description: t('import.keysMissing', { count: files.length, files: files.join(', ') }),
    variant: 'warning',
    action: { label: t('import.importKeys'), onSelect: openKeyImport },
  })
}

function importSummary({ created, skipped, hostsRepaired, ...filled }: Report): string {
  const count = created['host'] ?? 0
  const done = skipped > 0 ? t('import.doneSkipped', { count, skipped }) : t('import.done', { count })
  if (!hostsRepaired) return done
  const { chainsRepaired: chains = 0, usernamesFilled: users = 0, portsFilled: ports = 0 } = filled
  return `${done} ${t('import.repaired', { count: hostsRepaired, chains, users, ports })}`
}

function openKeyImport(): void {
  requestIntent('keychain', { tab: 'keys', action: 'import' })
  navigateTo('keychain')
}
