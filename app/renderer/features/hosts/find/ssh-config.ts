import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import { missingKeyFiles } from '#core-model/records/unread-keys'
import { TaskQueue } from '#core-model/task-queue'
import { invoke } from '../../../bridge.ts'
import { memberOf } from '../../../format/error-detail.ts'
import { joinSentences } from '../../../format/sentences.ts'
import { navigateTo } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { leaveDialogs } from '../../../kit/layers/leave-dialogs.ts'
import { toast, withBusyToast } from '../../../kit/layers/toast.ts'
import { requestIntent } from '../../../state/intents.ts'
import { askToImport } from '../../../workspace/dialogs.ts'
import { importWithToast } from '../../../workspace/imports.ts'

/** `skipped` counts only hosts that were already saved; `refused` those that no record can hold. */
type Report = InvokeAnswer<'import.commit'> & { refused: number }

/** More would make the toast taller than the window. */
const LISTED_NAMES = 10

const t = i18n.getFixedT(null, 'hosts')
/** Imports run one at a time: two at once would both add the same hosts. */
const imports = new TaskQueue()

/**
 * Hosts that are already saved stay as they are. Names what the file brings before it is saved. Shows the result or error
 * as a toast.
 */
export async function importSshConfig(vault: Vault): Promise<void> {
  const path = await pickPath({ title: t('import.choose'), startIn: 'ssh' })
  if (!path) return
  try {
    const report = await imports.run(() => importFile(path, vault))
    if (report) announce(report)
  } catch (error) {
    toast({ title: t('import.failed', { message: messageOf(error) }), variant: 'error' })
  }
}

async function importFile(path: string, vault: Vault): Promise<Report | undefined> {
  const preview = await importWithToast(t('import.running'), (importId) =>
    invoke('import.preview', { importId, kind: 'ssh_config', path }),
  )
  if (!preview) return undefined
  const { previewId, draft, extras } = preview
  const conflicts = preview.conflicts.filter(({ vaultId }) => vaultId === vault.id)
  // The report's own count includes patterns and forwarding rules.
  const skipped = conflicts.length
  const count = draft.stats.hosts - skipped
  const sharing = isSharedVault(vault) && count > 0 ? { vaultName: vault.name, count } : undefined
  const known = new Set(conflicts.map(({ draftId }) => draftId))
  const hosts = draft.hosts?.filter(({ draftId }) => !known.has(draftId))
  // What is saved already stays as it is, whatever the file would do.
  const newExtras = count > 0 ? extras.filter(({ id }) => !known.has(id)) : []
  const isAsking = newExtras.length > 0 || sharing || hosts?.length
  const invalid = draft.warnings.filter(({ details }) => memberOf(details, 'variant') === 'invalid').length
  const allowed = isAsking ? await askToImport({ extras: newExtras, sharing, hosts, warnings: draft.warnings }) : []
  if (!allowed) return undefined

  const choices = { perConflict: {}, targetVaultId: vault.id, extras: allowed }
  const report = await withBusyToast(t('import.running'), () => invoke('import.commit', { previewId, choices }))
  return { ...report, skipped, refused: invalid + count - (report.created['host'] ?? 0) }
}

function announce(report: Report): void {
  const { created, refused } = report
  if (!created['host'] && !refused) return void toast({ title: t('import.nothingNew') })
  const title = importSummary(report)
  const files = missingKeyFiles(report.warnings)
  const lost = hostsWithoutWay(report.warnings)
  if (files.length === 0)
    return void toast({
      title,
      description: lost.length > 0 ? t('import.lostWays', { hosts: shortList(lost) }) : undefined,
      variant: refused + lost.length > 0 ? 'warning' : 'success',
    })
  toast({
    title,
    description: joinSentences(
      lost.length > 0 && t('import.lostWays', { hosts: shortList(lost) }),
      t('import.keysMissing', { count: files.length, files: shortList(files) }),
    ),
    variant: 'warning',
    action: { label: t('import.importKeys'), onSelect: () => leaveDialogs(openKeyImport) },
  })
}

function shortList(names: readonly string[]): string {
  return (names.length > LISTED_NAMES ? [...names.slice(0, LISTED_NAMES), '…'] : names).join(', ')
}

/** The imported hosts that connect nowhere yet. */
function hostsWithoutWay(warnings: Report['warnings']): string[] {
  return warnings.flatMap(({ details }) => {
    const { variant, host }: { variant?: unknown; host?: unknown } = Object(details)
    return variant === 'lostWay' ? String(host) : []
  })
}

function importSummary({ created, skipped, refused }: Report): string {
  const count = created['host'] ?? 0
  return joinSentences(
    skipped > 0 ? t('import.doneSkipped', { count, skipped }) : t('import.done', { count }),
    refused > 0 && t('import.refused', { count: refused }),
    created['port_forward_rule'] !== undefined && t('import.forwardsOff'),
  )
}

function openKeyImport(): void {
  requestIntent('keychain', { tab: 'keys', action: 'import' })
  navigateTo('keychain')
}
