/*
 * Tests the key handlers with real tools: ssh-keygen checks what was imported and exported, and a
 * step-ca server renews certificates. Most tests share one container, whose desktop object scripts
 * the person: picks holds the files chosen in dialogs, buttons holds the answers to questions, and
 * a question without a queued answer counts as cancelled. The shared container also means that
 * files need different names in each test. A lock would disturb the others, so that test starts
 * its own container.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { newId } from '#core-model/ids'
import type { Question } from '../context/options.ts'
import { containerForTest, startContainer, type TestContainer } from '../../../test/main/container.ts'
import { makeKey } from '../../../test/servers/sshd.ts'
import { PASSWORD, startStepCa } from '../../../test/servers/step-ca.ts'

let main: TestContainer
beforeAll(async () => void (main = await startContainer()))
afterAll(() => main.close())

const at = (name: string) => join(main.dir, name)
const generate = (vaultId?: string) => main.invoke('keys.generate', { label: 'laptop', type: 'ed25519', vaultId })

// Each case damages a good key file in one way: UTF-16 with a byte order mark, four spaces before
// every line, or PuTTY's format with the byte 0xFC (octal 374), which is ü in Latin-1 but not
// valid UTF-8.
test.each<[string, (file: string) => void]>([
  ['saved by PowerShell', (file) => writeFileSync(file, `\ufeff${readFileSync(file, 'utf8')}`, 'utf16le')],
  ['copied out of YAML', (file) => writeFileSync(file, readFileSync(file, 'utf8').replace(/^/gm, '    '))],
  [
    'of PuTTYgen with an umlaut in its comment',
    (file) => execFileSync('sh', ['-c', `puttygen '${file}' -O private -o '${file}' -C "$(printf 'Schl\\374ssel')"`]),
  ],
])('a key file %s is read', async (name, rewrite) => {
  const file = name.replaceAll(' ', '-')
  // Taken before the file is rewritten. The comment is left out, because the conversions may
  // change it.
  const [type, body] = readFileSync(`${makeKey(at(file))}.pub`, 'utf8').split(' ')
  rewrite(at(file))
  const key = await main.invoke('keys.import', { filePath: `~/${file}` })
  await main.invoke('keys.copyPrivate', { keyId: key.id })
  // Replaces the damaged file with the imported key from the clipboard, so that ssh-keygen judges
  // the result and not the input.
  writeFileSync(at(file), main.desktop.clipboardText)
  expect(String(execFileSync('ssh-keygen', ['-y', '-f', at(file)]))).toContain(`${type} ${body}`)
})

test('a key is imported from a file and exported with a passphrase, and no window gets it', async () => {
  const { invoke, desktop } = main
  const publicKey = readFileSync(`${makeKey(at('id'))}.pub`, 'utf8')
  const other = readFileSync(`${makeKey(at('other'))}.pub`, 'utf8')
  await expect(invoke('keys.import', { filePath: '~/id', publicKey: other })).rejects.toThrow('not the public half')
  // /dev/zero never ends, so it has to be refused for not being a regular file before anything is
  // read from it.
  await expect(invoke('keys.parse', { filePath: '/dev/zero' })).rejects.toThrow('is not a file')
  // Looking for the end of the line once took minutes, in which nothing else answered.
  await expect(invoke('keys.parse', { data: `ssh-rsa ${' '.repeat(900_000)}x` })).rejects.toThrow('cannot be read')
  expect(await invoke('keys.parse', { data: publicKey })).toMatchObject({ kind: 'public', comment: 'test' })

  const key = await invoke('keys.import', { filePath: '~/id', publicKey })
  expect(key).toMatchObject({ label: 'test', hasPrivateKey: true })
  // Covers the answers of both import and parse, since either could carry the private key to the
  // window.
  expect(JSON.stringify([key, await invoke('keys.parse', { filePath: '~/id' })])).not.toContain('PRIVATE KEY')

  const request = { keyId: key.id, filePath: at('out'), passphrase: 'long enough' }
  // The path is valid, but no dialog has granted it to this window yet.
  await expect(invoke('keys.exportPrivate', request)).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })
  // The file exists already and is readable by everyone, so the check for mode 600 below shows
  // that replacing a file also tightens its permissions.
  writeFileSync(at('out'), 'older', { mode: 0o644 })
  desktop.picks.push(at('out'))
  await invoke('dialog.saveFile', {})
  await invoke('keys.exportPrivate', request)
  expect(statSync(at('out')).mode & 0o777).toBe(0o600)
  expect(String(execFileSync('ssh-keygen', ['-y', '-P', 'long enough', '-f', at('out')]))).toBe(publicKey)

  await invoke('keys.copyPrivate', { keyId: key.id })
  expect(desktop.clipboardText).toBe(readFileSync(at('id'), 'utf8'))
})

test('an authority signs only after the person has seen the details and agreed', async () => {
  const { invoke, desktop } = main
  const [authority, subject] = [await generate(), await generate()]
  await invoke('ca.make', { keyId: authority.id, maxValiditySec: 86_400 })
  const request = { caKeyId: authority.id, subjectKeyId: subject.id, certType: 'user' as const, principals: ['root'] }

  // No button is queued, so the question ends as a refusal. The request names no duration, and the
  // dialog shows 8 h although the authority would allow 86,400 seconds, which is 24 h.
  await expect(invoke('ca.sign', request)).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(desktop.dialogs.at(-1)).toMatchObject({ detail: expect.stringContaining('Principals: root\nValid for: 8 h') })
  // Button 0 is the one that agrees.
  desktop.buttons.push(0)
  const { certificateId } = await invoke('ca.sign', request)
  expect(await invoke('entities.get', { id: certificateId })).toMatchObject({ keyId: subject.id, principals: ['root'] })
})

test('the confirmation of a signature closes at a lock, and is asked again after the unlock', async () => {
  // Holds one resolver for each open question, so its size tells how many are on screen.
  const shown = new Set<(answer: boolean) => void>()
  const confirm = ({ signal }: Question) => {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    shown.add(resolve)
    // An abort also resolves to false, just as a refusal does. The caller has to tell the two
    // apart by the signal, or the lock would end the signing as cancelled.
    signal?.addEventListener('abort', () => resolve(false))
    return promise.finally(() => shown.delete(resolve))
  }
  const { invoke } = await containerForTest({ confirm })
  const newKey = async () => (await invoke('keys.generate', { label: 'laptop', type: 'ed25519' })).id
  const [caKeyId, subjectKeyId] = [await newKey(), await newKey()]
  await invoke('ca.make', { keyId: caKeyId, maxValiditySec: 86_400 })
  await invoke('lock.setPin', { pin: '123456' })
  const signing = invoke('ca.sign', { caKeyId, subjectKeyId, certType: 'user', principals: ['root'] })
  // Waits until the question is open; a lock before that would not test its closing.
  await expect.poll(() => shown.size).toBe(1)

  await invoke('lock.lockNow')
  await expect.poll(() => shown.size).toBe(0)
  await invoke('lock.unlock', { pin: '123456' })
  // The question comes back by itself: signing is still the same pending call from before the
  // lock.
  await expect.poll(() => shown.size).toBe(1)
  for (const answer of shown) answer(true)
  expect(await signing).toHaveProperty('certificateId')
})

test('a step-ca server that another member chose for a shared key needs approval, once', async () => {
  const { invoke, desktop, container } = main
  const { address, identityUrl, stop } = await startStepCa()
  onTestFinished(stop)
  const vault = { ...(await container.app.vaults.personal()), id: newId(), kind: 'team' as const }
  await container.app.store.upsertVault(vault)
  const { id: keyId } = await generate(vault.id)
  const server = { url: address.caUrl, rootFingerprint: address.rootFingerprint, principals: ['ann'] }
  // The person sets this server up through the handler, so the renewal that follows asks nothing.
  await invoke('stepca.setup', { keyId, config: { ...server, provisioner: 'ops', provisionerType: 'JWK' } })
  await invoke('stepca.renew', { keyId, password: PASSWORD })

  // Goes directly to the service and not through the handler, so the change does not count as this
  // person's choice.
  await container.app.certificateAuthority.setStepCa(keyId, {
    ...server,
    provisioner: 'people',
    provisionerType: 'OIDC',
  })
  await expect(invoke('stepca.renew', { keyId })).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(desktop.dialogs.at(-1)).toMatchObject({ detail: expect.stringContaining(new URL(identityUrl).host) })
  // The browser must not open before the person has agreed.
  expect(desktop.opened).toEqual([])

  // One answer for two rounds: if the second renewal asked again, it would find no button and fail
  // as cancelled.
  desktop.buttons.push(0)
  for (let round = 0; round < 2; round++) {
    const renewed = invoke('stepca.renew', { keyId })
    // Takes the page off the list, so that the second round waits for its own page and does not
    // reuse the first.
    const opened = await vi.waitUntil(() => desktop.opened.pop(), 10_000)
    const page = new URL((await fetch(opened, { redirect: 'manual' })).headers.get('location')!)
    await fetch(page)
    const back = `${page.searchParams.get('redirect_uri')}?code=the+code&state=`
    // A callback with the wrong state is refused, but must not end the sign-in: the right one
    // still succeeds afterwards.
    expect((await fetch(`${back}forged`)).status).toBe(400)
    expect(await (await fetch(back + page.searchParams.get('state'))).text()).toContain('Signed in')
    expect(await invoke('entities.get', { id: (await renewed).certificateId })).toMatchObject({ keyId })
  }
})
