/*
 * Creates the first local vault of a profile and offers the vault operations that need more than
 * the store. The service delegates listing and the personal vault to shared functions. Changing
 * the logging setting runs through the account, the store, the device settings and the stored
 * logs, in that order.
 */
import type { Vault } from '#core-model/records/entities'
import { FIRST_VAULT_NAME } from '#core-model/records/personal-vault'
import { newId } from '#core-model/ids'
import { createVaultKey } from '#crypto/keys'
import { assertWritable, getVault } from './vault-rules.ts'
import type { AccountPort } from '../account/account.ts'
import type { EntityService, ServiceContext } from '../context.ts'
import { getPersonalVault, listVaults } from './personal-vault.ts'
import type { SettingsService } from '../device/settings.ts'

const LOCAL_VAULT_KEY_VERSION = 1

/** Creates the first vault of a new profile. Returns whether the profile is new. */
export async function bootstrapLocalVault({ store, crypto }: Pick<ServiceContext, 'store' | 'crypto'>) {
  // Any vault, including a held one, means the profile is not new, so calling this again creates
  // nothing.
  if ((await store.listVaults()).length > 0) return false
  const vault: Vault = {
    id: newId(),
    kind: 'local',
    name: FIRST_VAULT_NAME,
    teamId: null,
    permission: 'owner',
    keyVersion: LOCAL_VAULT_KEY_VERSION,
    loggingEnabled: true,
    rotationRequired: false,
  }
  // One transaction for both, so that no vault is left without its key if the second write fails.
  await store.transaction(async (inner) => {
    await inner.upsertVault(vault)
    await inner.putVaultKey(vault.id, LOCAL_VAULT_KEY_VERSION, createVaultKey(crypto))
  })
  return true
}

interface Collaborators {
  entities: EntityService
  settings: SettingsService
  /** Null while account sync does not run. */
  account: () => AccountPort | null
  /**
   * Awaited before logging is turned off. If it rejects, the setting and the logs stay as they
   * are.
   */
  beforeDeletingLogs: () => Promise<unknown>
}

export class VaultService {
  readonly #deps: Collaborators

  constructor(collaborators: Collaborators) {
    this.#deps = collaborators
  }

  list(): Promise<Vault[]> {
    return listVaults(this.#deps.entities.context)
  }

  personal(): Promise<Vault> {
    return getPersonalVault(this.#deps.entities.context)
  }

  /** Turning logging off deletes the vault's session logs. */
  async setLogging(vaultId: string, loggingEnabled: boolean): Promise<void> {
    const { entities, settings, account, beforeDeletingLogs } = this.#deps
    const { context } = entities
    const vault = await getVault(context, vaultId)
    assertWritable(vault)
    if (!loggingEnabled) await beforeDeletingLogs()
    // The account is told before the local write, so a refused update changes nothing here.
    // Without a running account sync the call is skipped and the change stays local for now.
    if (vault.kind !== 'local') await account()?.['vaults.update']({ id: vaultId }, { loggingEnabled })

    // Read again, because sync may have changed the vault's key version meanwhile.
    await context.store.upsertVault({ ...(await getVault(context, vaultId)), loggingEnabled })
    // The other vaults' entries are copied over, because the whole map is replaced.
    await settings.setInternal({
      'logging.byVault': { ...settings.get()['logging.byVault'], [vaultId]: loggingEnabled },
    })
    // Last, so logs are deleted only once the new setting has been stored.
    if (!loggingEnabled) await entities.delete((await entities.list('session_log', vaultId)).map(({ id }) => id))
  }
}
