/*
 * Answers requests about the account, its recovery kit, published SSH keys and policy locks,
 * largely by passing them on to the account service of the open app. Changes that need the
 * password again send an auth key made from it. Where a new password is set, `checkNewPassword`
 * gets it only after the change has succeeded.
 */
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { API_PREFIX } from '#contract/api/route'
import { accountAuthKey, deleteAccount, restoreAccount } from '#sync/account/sessionless'
import { checkNewPassword } from '../account/leaked-password.ts'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerAccountHandlers(router: Router, container: AppContainer): void {
  // A function and not a value: the handlers are registered once, but `container.app` is read anew
  // at each request.
  const account = () => container.app.account
  const crypto = () => container.app.entities.context.crypto
  const authKeyFor = (password: string) => accountAuthKey(account(), crypto(), password)

  router.handle('account.status', () => account().status())
  router.handle('account.signup', async (input) => {
    const status = await account().signup(input)
    // A signup that fails throws before this line. The check is not awaited, so the answer does
    // not depend on its result.
    checkNewPassword(container, input.password, 'signup')
    return status
  })
  router.handle('account.login', (input) => account().login(input))
  router.handle('account.unlock', async ({ password, ...proofs }) => {
    await account().unlock(password, proofs)
    return account().status()
  })
  router.handle('account.unsent', () => account().unsentChanges())
  router.handle('account.logout', () => account().logout())
  router.handle('account.update', async ({ password, ...change }) => {
    // Only `undefined` means unchanged, so an empty email or handle still counts as a change and
    // needs the password.
    if (change.email === undefined && change.handle === undefined) return account()['account.patch'](change)
    // An empty password is refused like a missing one, before a key is derived or anything is
    // sent.
    if (!password) throw internalError('VALIDATION', 'To change your email or handle, enter your current password')
    return account()['account.patch']({ ...change, authKey: await authKeyFor(password) })
  })
  router.handle('account.changePassword', async ({ oldPassword, newPassword }) => {
    await account().changePassword(oldPassword, newPassword)
    checkNewPassword(container, newPassword, 'change')
  })
  router.handle('account.reset', ({ currentPassword }) => account().resetAccount(currentPassword))
  router.handle('account.delete', ({ password }) => deleteAccount(account(), crypto(), password))
  // Uses the server named in the request, which need not be the one of the current account. Only
  // the `kdfFloor` comes from that account.
  router.handle('account.restore', ({ serverUrl, ...credentials }) => {
    const server = { serverUrl, fetch: container.options.fetch }
    return restoreAccount(crypto(), server, credentials, account().kdfFloor())
  })
  router.handle('account.safetyNumber', async () => ({ safetyNumber: await account().mySafetyNumber() }))

  router.handle('account.verifyEmail.start', () => account()['account.email.verify.start']())
  router.handle('account.verifyEmail.confirm', async (code) => {
    await account()['account.email.verify'](code)
  })
  router.handle('account.2fa.setup', () => account()['account.twoFactor.setup']())
  router.handle('account.2fa.enable', async ({ password, ...code }) => {
    // If the password is wrong, this throws and two-factor login is not enabled. The password
    // itself is not part of the request that follows.
    await account().unlock(password)
    return account()['account.twoFactor.enable'](code)
  })
  router.handle('account.2fa.disable', async (code) => {
    await account()['account.twoFactor.disable'](code)
  })
  router.handle('account.devices', () => account()['devices.list']())
  router.handle('account.revokeDevice', async ({ deviceId: id }) => {
    await account()['devices.revoke']({ id })
  })
  router.handle('account.session', () => account().sessionInfo())
  router.handle('account.stepUp', (proof) => account().stepUp(proof))

  router.handle('recovery.status', () => account().recoveryStatus())
  router.handle('recovery.create', ({ password }) => account().createRecoveryKit(password))
  router.handle('recovery.disable', ({ password }) => account().disableRecoveryKit(password))
  router.handle('recovery.recover', async (input) => {
    const status = await account().recoverWithKit(input)
    checkNewPassword(container, input.newPassword, 'recover')
    return status
  })

  // All keys are read before anything is sent, so one id that is missing or is no key publishes
  // nothing. A key without a public part is skipped: of three ids with one such key, `published`
  // is 2.
  router.handle('keys.publish', async ({ keyIds, password }) => {
    const publicKeys: string[] = []
    for (const id of keyIds) {
      const key = await container.app.entities.get(id)
      if (key?.type !== 'key') throw errorWithText('NOT_FOUND_record', { id })
      const line = key.publicKey?.trim()
      if (line) publicKeys.push(line)
    }
    await account()['devices.currentSshKeys.put']({ publicKeys, authKey: await authKeyFor(password) })
    const [{ handle }, { serverUrl }] = await Promise.all([account()['account.get'](), account().status()])
    // Without a handle there is no page to point to, so `url` is null although the keys are
    // published. Encoding keeps the handle within one part of the path.
    const url = handle && serverUrl ? new URL(`${API_PREFIX}/k/${encodeURIComponent(handle)}`, serverUrl).href : null
    return { published: publicKeys.length, handle, url }
  })

  router.handle('policy.locks', () => container.app.policy.locks())
}
