/*
 * Takes accounts through changed passwords and addresses, a second factor, removed devices,
 * recovery, reset and deletion, mostly with two devices behind a proxy. One device makes the
 * change, and the other has to learn of it through its sync state, ask for the right credentials
 * and keep its unsent hosts. The proxy's handlers decide what happens to a request: they forward
 * it, answer it themselves, or forward it and return nothing, which the device sees as a network
 * error although the server has done the work. A handler stays in force until it is replaced or
 * the function returned by `proxy.on` is called.
 */
import { URI } from 'otpauth'
import { expect, test } from 'vitest'
import { addHost, computer, credentials, hosts, PASSWORD, sync, twoDevices } from '../../../test/main/accounts.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'

const NEXT = 'battery staple'
/**
 * Matched with `toMatchObject`, so the code has to agree while the message is free to change.
 */
const wrong = { code: 'INVALID_CREDENTIALS' }

test('after a password change, the other device waits for the new password and loses nothing', async () => {
  const { first, second } = await twoDevices()
  // NEXT is not the password yet, so it fails as the old one. The same change with PASSWORD then
  // succeeds, which shows that the refused attempt altered nothing.
  await expect(first.invoke('account.changePassword', { oldPassword: NEXT, newPassword: NEXT })).rejects.toMatchObject(
    wrong,
  )
  await first.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: NEXT })
  await addHost(first, 'after')
  await sync(first)

  await second.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
  expect(await second.invoke('account.status')).toMatchObject({ mode: 'account', locked: true })
  // A locked device still accepts new hosts. This one cannot be sent before the unlock and must
  // survive it.
  await addHost(second, 'meanwhile')
  await expect(second.invoke('account.unlock', { password: PASSWORD })).rejects.toMatchObject(wrong)
  expect(await second.invoke('account.unlock', { password: NEXT })).toMatchObject({ locked: false })
  // The second device syncs first, so that 'meanwhile' is on the server when the first one asks.
  await sync(second)
  await sync(first)
  const all = ['Personal: after, of after', 'Personal: meanwhile, of meanwhile']
  expect([await hosts(first), await hosts(second)]).toEqual([all, all])
})

test('if the account has a second factor, a new password is not enough', async () => {
  const { proxy, first, second } = await twoDevices()
  const { otpauthUrl } = await first.invoke('account.2fa.setup')
  const codes = URI.parse(otpauthUrl)
  // The codes are shown once, so nothing may fail after that.
  proxy.on('account.get', async () => undefined)
  // Generates a code at each call. Both calls may fall into the same time step and send the same
  // code, so an attempt with a wrong password must not use it up.
  const enable = (password: string) => first.invoke('account.2fa.enable', { password, code: codes.generate() })
  await expect(enable(NEXT)).rejects.toMatchObject(wrong)
  const { recoveryCodes } = await enable(PASSWORD)
  expect(await first.invoke('account.status')).toMatchObject({ user: { totpEnabled: true } })
  await first.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: NEXT })

  await second.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
  const asked = { code: 'TOTP_REQUIRED' }
  await expect(second.invoke('account.unlock', { password: NEXT })).rejects.toMatchObject(asked)
  // Lets the request through again, which has gone unanswered since before the second factor was
  // enabled.
  proxy.on('account.get', (_, forward) => forward())
  // The two devices get one code each, so that the test does not depend on a code working twice.
  const [recoveryCode, other] = recoveryCodes
  expect(await second.invoke('account.unlock', { password: NEXT, recoveryCode })).toMatchObject({ locked: false })
  await sync(second)

  const third = await computer('third').start()
  const signIn = { ...credentials(proxy.url), password: NEXT }
  await expect(third.invoke('account.login', signIn)).rejects.toMatchObject(asked)
  await third.invoke('account.login', { ...signIn, recoveryCode: other })
  await sync(third)
})

test('an email address that was changed on another device does not make the password wrong', async () => {
  const { first, second } = await twoDevices()
  // A new address needs the password as well; without it the request already fails as invalid.
  await expect(first.invoke('account.update', { email: 'new@example.com' })).rejects.toMatchObject({
    code: 'VALIDATION',
  })
  await first.invoke('account.update', { email: 'new@example.com', password: PASSWORD })
  // The test does not tell the second device about the new address. Its correct old password must
  // be accepted all the same.
  await second.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: NEXT })
  expect(await second.invoke('account.status')).toMatchObject({ user: { email: 'new@example.com' } })
})

test('if address and password were changed, a device follows with both, also after a restart', async () => {
  const { first, second, machines } = await twoDevices()
  // Closed before both changes, so that this device meets them together at its next start.
  await second.close()
  await first.invoke('account.update', { email: 'new@example.com', password: PASSWORD })
  await first.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: NEXT })
  const told = await machines[1].start()
  await told.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
  await addHost(told, 'unsent')
  await told.close()

  const again = await machines[1].start()
  // One pending change means that 'unsent' has outlived the restart while the device was waiting
  // for the password.
  await again.until('sync.state', ({ error, pending }) => error === 'PASSWORD_CHANGED' && pending === 1)
  const unlock = (email?: string) => again.invoke('account.unlock', { password: NEXT, email })
  // The right password alone is refused, because this device still goes by the old address.
  // Together with the new address it is accepted.
  await expect(unlock()).rejects.toMatchObject(wrong)
  expect(await unlock('new@example.com')).toMatchObject({ locked: false, user: { email: 'new@example.com' } })
  await sync(again)
  await sync(first)
  expect(await hosts(first)).toEqual(['Personal: unsent, of unsent'])
})

test('a device that was removed from the account keeps its hosts, synced or not', async () => {
  const { first, second } = await twoDevices()
  await addHost(first, 'dear')
  await sync(first)
  await sync(second)
  await addHost(second, 'unsent')
  const removed = (await first.invoke('account.devices')).find(({ current }) => !current)
  expect(removed).toMatchObject({ name: 'second', platform: 'linux' })
  await first.invoke('account.revokeDevice', { deviceId: removed!.id })
  await second.until('sync.state', ({ error }) => error === 'DEVICE_REVOKED')
  // Removal turns the device into a local one instead of emptying it, so even 'unsent', which
  // never reached the server, is still there.
  expect(await second.invoke('account.status')).toMatchObject({ mode: 'local' })
  expect(await hosts(second)).toEqual(['Personal: dear, of dear', 'Personal: unsent, of unsent'])
})

test('with the recovery kit, a new device gets all hosts and a new password, and the kit stays valid', async () => {
  const { proxy, first, machines } = await twoDevices()
  await addHost(first, 'dear')
  await sync(first)

  // The kit is made after another start, so it cannot depend on anything that was only in memory
  // since the sign-up.
  const again = await machines[0].start()
  await expect(again.invoke('recovery.create', { password: NEXT })).rejects.toMatchObject(wrong)
  const { printable, text } = await again.invoke('recovery.create', { password: PASSWORD })
  expect(text).toContain(printable)
  expect(await again.invoke('recovery.status')).toMatchObject({ enabled: true })

  const { password: _, ...account } = credentials(proxy.url)
  // The second pass uses the same kit after the first one has already replaced the password, which
  // proves that recovering does not use the kit up.
  for (const newPassword of [NEXT, 'horse battery']) {
    const third = await computer(newPassword).start()
    // Imitates a person copying the kit by hand: a text such as 'AB-CD' would arrive as 'ab cd'
    // and must still be recognised.
    const typed = printable.toLowerCase().replaceAll('-', ' ')
    await third.invoke('recovery.recover', { ...account, recoveryKey: typed, newPassword })
    await sync(third)
    expect(await hosts(third)).toEqual(['Personal: dear, of dear'])
    await expect(third.invoke('account.unlock', { password: PASSWORD })).rejects.toMatchObject(wrong)
    await third.invoke('account.unlock', { password: newPassword })
  }
})

test('a recovery kit that the server has stored is shown even if its answer was lost', async () => {
  const { proxy, first } = await twoDevices()
  let isLost = false
  // Loses the first answer after the server has stored the kit, and passes on those that follow.
  // Creating the kit has to succeed anyway.
  proxy.on('account.recovery.put', async (_, forward) => {
    const answer = await forward()
    if (isLost) return answer
    isLost = true
    return undefined
  })
  const { printable } = await first.invoke('recovery.create', { password: PASSWORD })
  const { password: _, ...account } = credentials(proxy.url)
  const third = await computer('third').start()
  // Proves that the kit that was shown is the one the server has, and not one from an attempt that
  // it has since replaced.
  await third.invoke('recovery.recover', { ...account, recoveryKey: printable, newPassword: NEXT })
})

test('a reset starts again with an empty vault, which syncs', async () => {
  const { proxy, first, second, machines } = await twoDevices()
  await addHost(first, 'old')
  await sync(first)
  const [personal] = await first.invoke('vaults.list')
  // Switched off before the reset to see that the new vault takes this choice over, on both
  // devices.
  await first.invoke('logs.setVaultLogging', { vaultId: personal!.id, enabled: false })
  await first.invoke('account.reset', { confirm: 'DELETE' })
  expect(await hosts(first)).toEqual([])
  await addHost(first, 'new')
  await sync(first)

  // To the other device a reset looks like a changed password, although the same password unlocks
  // it again.
  await second.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
  await second.invoke('account.unlock', { password: PASSWORD })
  await sync(second)
  expect(await hosts(second)).toEqual(['Personal: new, of new'])
  for (const device of [first, second])
    expect(await device.invoke('vaults.list')).toMatchObject([{ loggingEnabled: false }])

  const again = await machines[0].start()
  // The running device above could reset without its password. After a new start it is locked and
  // has to be given `currentPassword`.
  await expect(again.invoke('account.reset', { confirm: 'DELETE' })).rejects.toMatchObject({ code: 'LOCKED' })
  await again.invoke('account.reset', { confirm: 'DELETE', currentPassword: PASSWORD })
  const third = await computer('third').start()
  await third.invoke('account.login', credentials(proxy.url))
  await sync(third)
  expect(await hosts(third)).toEqual([])
})

test('if the answer to a reset or a sign-in is lost, the password is asked for and everything continues', async () => {
  const { proxy, first } = await twoDevices()
  await addHost(first, 'old')
  await sync(first)
  const isLocked = async () => (await first.invoke('account.status')).locked
  const reset = () => first.invoke('account.reset', { confirm: 'DELETE', currentPassword: PASSWORD })
  // Answers without forwarding, so the server has reset nothing and the device must stay unlocked.
  proxy.on('account.reset', async () => ({ status: 409, body: { code: 'CONFLICT', message: 'Try again' } }))
  await expect(reset()).rejects.toMatchObject({ code: 'CONFLICT' })
  expect(await isLocked()).toBe(false)
  // Here the reset does happen and just its answer is lost. The device cannot tell, so it locks,
  // and entering the password settles which state is true.
  proxy.on('account.reset', async (_, forward) => {
    await forward()
    return undefined
  })
  await expect(reset()).rejects.toMatchObject({ code: 'NETWORK' })
  expect(await isLocked()).toBe(true)
  await first.invoke('account.unlock', { password: PASSWORD })
  await sync(first)
  expect(await hosts(first)).toEqual([])
  await addHost(first, 'new')
  await sync(first)

  // The same loss at a login: the server has carried it out, but the device never gets the result
  // and has to ask for the password.
  const restore = proxy.on('auth.login', async (_, forward) => {
    await forward()
    return undefined
  })
  await expect(first.invoke('account.login', credentials(proxy.url))).rejects.toMatchObject({ code: 'NETWORK' })
  restore()
  await first.until('sync.state', ({ error }) => error === 'PASSWORD_CHANGED')
  // Polled, because the status may follow the event a little later.
  await expect.poll(isLocked).toBe(true)
  await first.invoke('account.unlock', { password: PASSWORD })
  await sync(first)
  expect(await hosts(first)).toEqual(['Personal: new, of new'])
})

test('a sign-up or a new password that the server has stored succeeds when it is repeated', async () => {
  const proxy = await startHostileProxy((await startAccountServer()).url)
  const device = await computer('first').start()
  // Lets the server do its work but drops the answer. The returned function ends this.
  const lose = (route: 'auth.signup' | 'account.password') =>
    proxy.on(route, async (_, forward) => {
      await forward()
      return undefined
    })
  const signUp = (password: string) =>
    device.invoke('account.signup', { ...credentials(proxy.url), password, name: 'Ada' })
  let reconnect = lose('auth.signup')
  await expect(signUp(PASSWORD)).rejects.toMatchObject({ code: 'NETWORK' })
  reconnect()
  // The account already exists from the lost attempt. Another password is a conflict, while the
  // same one counts as a repetition and succeeds.
  await expect(signUp(NEXT)).rejects.toMatchObject({ code: 'CONFLICT' })
  await signUp(PASSWORD)

  const change = () => device.invoke('account.changePassword', { oldPassword: PASSWORD, newPassword: NEXT })
  const goOffline = proxy.on('account.password', async (_, forward) => {
    await forward()
    // Once the new password is stored, the next step of a sign-in is cut off too, so the device
    // cannot find out at once which password holds.
    reconnect = proxy.on('auth.prelogin', async () => undefined)
    return undefined
  })
  await expect(change()).rejects.toMatchObject({ code: 'NETWORK' })
  goOffline()
  // By now this holds the function that frees `auth.prelogin`, not the one from the sign-up.
  reconnect()
  // Still names PASSWORD as the old one, although the server already has NEXT. The repeated change
  // must succeed and leave the device unlocked.
  await change()
  expect(await device.invoke('account.status')).toMatchObject({ locked: false })
  await sync(device)
  const second = await computer('second').start()
  await second.invoke('account.login', { ...credentials(proxy.url), password: NEXT })
})

test('deleting an account keeps every host on this device, and restoring it syncs them again', async () => {
  const { proxy, first, second } = await twoDevices()
  await addHost(first, 'dear')
  await sync(first)
  await sync(second)
  const deletion = { confirm: 'DELETE', password: NEXT } as const
  await expect(first.invoke('account.delete', deletion)).rejects.toMatchObject(wrong)
  // Shows that the refused deletion has left the account working.
  await sync(first)
  await first.invoke('account.delete', { ...deletion, password: PASSWORD })
  expect(await first.invoke('account.status')).toMatchObject({ mode: 'local' })

  await second.until('sync.state', ({ error }) => error === 'ACCOUNT_DELETED')
  await expect.poll(() => second.invoke('account.status')).toMatchObject({ mode: 'local' })
  // The list must hold exactly one entry, so the person is told once and not at every failed sync.
  expect(await second.invoke('notifications.list')).toMatchObject({ items: [{ kind: 'sync.failed' }] })
  const kept = ['Personal: dear, of dear']
  expect([await hosts(first), await hosts(second)]).toEqual([kept, kept])

  await first.invoke('account.restore', credentials(proxy.url))
  // Restoring does not replace the login, which follows as a step of its own and connects the kept
  // hosts to the account again.
  await first.invoke('account.login', credentials(proxy.url))
  await sync(first)
  expect(await hosts(first)).toEqual(kept)
})
