import { newId } from '#core-model/ids'
import type { VaultWire } from '#contract/api/vaults'
import { type AccountPort, ROUTE_METHODS } from '#services/account/account'
import type { FolderSyncPort } from '#services/account/sync-ports'

/** A simulated account with the given methods. All others throw. */
export function fakeAccount(answers: Partial<AccountPort> = {}): AccountPort {
  const own = ['status', 'signup', 'login', 'unlock', 'changePassword', 'resetAccount', 'shareVault', 'rotateVault']
  const failing = [...ROUTE_METHODS, ...own].map((name) => [
    name,
    () => Promise.reject(new Error(`${name} was called`)),
  ])
  return { ...Object.fromEntries(failing), ...answers }
}

/** Simulated folder sync with the given methods. All others throw, and it sends no events. */
export function fakeFolderSync(answers: Partial<FolderSyncPort>): FolderSyncPort {
  const failing = ['status', 'inspect', 'enable', 'disable', 'syncNow', 'resolveHeld'].map((name) => [
    name,
    () => Promise.reject(new Error(`${name} was called`)),
  ])
  const silent = () => () => {}
  return { ...Object.fromEntries(failing), isOn: false, onState: silent, onStatus: silent, ...answers }
}

/** The server's data about a vault. */
export const VAULT_ON_SERVER: VaultWire = {
  id: newId(),
  kind: 'personal',
  teamId: null,
  encName: '',
  keyVersion: 1,
  permission: 'owner',
  loggingEnabled: true,
  rotationRequired: false,
  keys: [],
}
