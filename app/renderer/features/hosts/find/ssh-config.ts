import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { missingKeyFiles } from '#core-model/records/unread-keys'
import { TaskQueue } from '#core-model/task-queue'
import { invoke } from '../../../bridge.ts'
import { joinSentences } from '../../../format/sentences.ts'
import { navigateTo } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { toast, withBusyToast } from '../../../kit/layers/toast.ts'
import { requestIntent } from '../../../state/intents.ts'

/** `skipped` counts only hosts that were already saved; `refused` those that no record can hold. */
type Report = InvokeAnswer<'import.commit'> & { refused: number }

/** More would make the toast taller than the window. */
const LISTED_KEY_FILES = 10

const t = i18n.getFixedT(null, 'hosts')
/** Imports run one at a time: two at once would both add the same hosts. */
const imports = new TaskQueue()

/** Imports in one step; hosts that are already saved only get missing values. Shows the result or error as a toast. */
export async function importSshConfig(targetVaultId: string): Promise<void> {
  const path = await pickPath({ title: t('import.choose'), startIn: 'ssh' })
  if (!path) return
  try {
    announce(await withBusyToast(t('import.running'), () => imports.run(() => importFile(path, targetVaultId))))
  } catch (error) {
    toast({ title: t('import.failed', { message: messageOf(error) }), variant: 'error' })
  }
}

async function importFile(path: string, targetVaultId: string): Promise<Report> {
  const { previewId, draft, conflicts } = await invoke('import.preview', { kind: 'ssh_config', path })
  const perConflict = Object.fromEntries(conflicts.map(({ draftId }) => [draftId, 'skip' as const]))
  const report = await invoke('import.commit', { previewId, choices: { perConflict, targetVaultId } })
  // The report's own count includes patterns and forwarding rules.
  const skipped = conflicts.length
  return { ...report, skipped, refused: draft.stats.hosts - skipped - (report.created['host'] ?? 0) }
}

function announce(report: Report): void {
  const title = importSummary(report)
  const files = missingKeyFiles(report.warnings)
  if (files.length === 0) return void toast({ title, variant: report.refused > 0 ? 'warning' : 'success' })
  const listed = files.length > LISTED_KEY_FILES ? [...files.slice(0, LISTED_KEY_FILES), '…'] : files
  toast({
    title,
    description: t('import.keysMissing', { count: files.length, files: listed.join(', ') }),
    variant: 'warning',
    action: { label: t('import.importKeys'), onSelect: openKeyImport },
  })
}

function importSummary({ created, skipped, refused, hostsRepaired, ...filled }: Report): string {
  const count = created['host'] ?? 0
  const { chainsRepaired: chains = 0, usernamesFilled: users = 0, portsFilled: ports = 0 } = filled
  return joinSentences(
    skipped > 0 ? t('import.doneSkipped', { count, skipped }) : t('import.done', { count }),
    refused > 0 && t('import.refused', { count: refused }),
    hostsRepaired && t('import.repaired', { count: hostsRepaired, chains, users, ports }),
  )
}

function openKeyImport(): void {
  requestIntent('keychain', { tab: 'keys', action: 'import' })
  navigateTo('keychain')
}
