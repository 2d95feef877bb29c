import type { QuickTarget } from '#core-model/connect/session-request'
import { holderOf } from '#core-model/hosts/resolve-host'
import { invoke } from '../../bridge.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { pickPath } from '../../kit/file-dialogs.ts'
import { updateEntity, useHosts, useVaults } from '../../state/entities.ts'
import { useResolvedHost } from '../../state/queries.ts'
import { patchSettings, useSetting } from '../../state/settings.ts'
import { editHolder } from '../../workspace/edit-holder.ts'
import type { FailureAction, LoginSupply } from './texts.ts'

/** Which actions make sense for a saved host, or for a quick connection, which has no host to edit. */
export function useFailureActions(hostId: string | null, quick?: QuickTarget): (action: FailureAction) => boolean {
  const usesAgent = useSetting('ssh.systemAgent')
  const { data: hosts } = useHosts()
  const { data: vaults } = useVaults()
  const vaultId = hosts?.find(({ id }) => id === hostId)?.vaultId
  // A team would get the person's private key, and weaker connections.
  const isOwn = vaults?.some(({ id, kind, permission }) => id === vaultId && kind !== 'team' && permission === 'owner')
  const { data: resolved } = useResolvedHost(hostId)
  // One's own host without a login has got the keys of the agent already.
  const hadAgent = usesAgent || (isOwn && !resolved?.effectiveKeyId.value && !resolved?.effectivePassword.value)
  return (action) => {
    if (action === 'agent') return hostId !== null && !hadAgent
    if (action === 'key-file' || action === 'legacy') return isOwn === true || quick !== undefined
    return hostId !== null || (action !== 'credentials' && action !== 'edit-host')
  }
}

/** Opens the screen where the cause of a failure can be fixed. */
export function runFailureAction(
  action: Exclude<FailureAction, 'retry' | LoginSupply>,
  hostId: string | null,
  jumpHostId?: string,
): void {
  if (action === 'known-hosts') return navigateTo('knownhosts')
  const id = action === 'edit-jump' ? jumpHostId : hostId
  if (!id) return navigateTo('hosts')
  invoke('hosts.resolve', { hostId: id }).then(
    (resolved) => {
      const [missing] = resolved.missingRefs
      editHolder(missing ? holderOf(resolved, missing) : { kind: 'host' }, id)
    },
    () => editHolder({ kind: 'host' }, id),
  )
}

/** Adds what the login lacked to an address that is not saved. Undefined if the person has chosen nothing. */
export async function supplyQuick(action: LoginSupply, quick: QuickTarget): Promise<QuickTarget | undefined> {
  if (action === 'legacy') return { ...quick, legacyAlgorithms: true }
  const path = await pickPath({ startIn: 'ssh' })
  return path === undefined ? undefined : { ...quick, keyFiles: [path] }
}

/** Adds what the login lacked to a saved host or the settings. Returns false if the person has chosen nothing. */
export async function supplyHost(action: LoginSupply, hostId: string): Promise<boolean> {
  if (action === 'agent') {
    await patchSettings({ 'ssh.systemAgent': true })
    return true
  }
  const host = await invoke('entities.get', { id: hostId, isFollowed: true })
  if (host?.type !== 'host') return false
  if (action === 'legacy') {
    await updateEntity(host, { ...host, config: { ...host.config, legacyAlgorithms: true } })
    return true
  }
  const filePath = await pickPath({ startIn: 'ssh' })
  if (filePath === undefined) return false
  const { id: keyId } = await invoke('keys.import', { filePath, vaultId: host.vaultId })
  await updateEntity(host, { ...host, config: { ...host.config, keyId } })
  return true
}
