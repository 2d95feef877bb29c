import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Params } from '#rpc/methods'
import { readKeyFile } from './key-file.ts'
import type { PrivateKey } from './private-key.ts'
import { securityKeyError } from './security-key-errors.ts'
import { inOwnFolder, runTool } from './security-key-tools.ts'

/** Makes a key on the connected security key. The result names it there. */
export function createOnSecurityKey(request: Params<'keys.generate'>, signal: AbortSignal): Promise<PrivateKey> {
  const { type, comment = '', application, user, pin } = request
  const options = [
    application && `application=${application}`,
    user && `user=${user}`,
    request.noTouchRequired && 'no-touch-required',
    request.verifyRequired && 'verify-required',
    request.resident && 'resident',
  ].flatMap((option) => (option ? ['-O', option] : []))
  return inOwnFolder(async (folder) => {
    // Without a passphrase, which others could read in the list of processes.
    const args = ['-v', '-t', type === 'sk-ecdsa' ? 'ecdsa-sk' : 'ed25519-sk', '-C', comment, '-N', '', '-f', 'key']
    await runTool('ssh-keygen', [...args, ...options], { folder, pin, signal })
    return readFile(join(folder, 'key'))
  })
}

/** Fetches the keys that the connected security key holds for any computer. */
export function loadFromSecurityKey(pin: string | undefined, signal: AbortSignal): Promise<PrivateKey[]> {
  return inOwnFolder(async (folder) => {
    const log = await runTool('ssh-keygen', ['-v', '-K', '-N', ''], { folder, pin, signal })
    const names = readdirSync(folder).filter((name) => name.startsWith('id_') && !name.endsWith('.pub'))
    // Devices that hold no keys at all are no error there.
    if (names.length === 0 && log.includes('does not support resident keys')) throw securityKeyError(log)
    return Promise.all(names.map((name) => readFile(join(folder, name))))
  })
}

function readFile(path: string): Promise<PrivateKey> {
  return readKeyFile(readFileSync(path, 'utf8')).open()
}
