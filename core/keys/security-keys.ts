import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Params } from '#rpc/methods'
import { readKeyFile } from './key-file.ts'
import type { PrivateKey } from './private-key.ts'
import { securityKeyError } from './security-key-errors.ts'
import { inOwnFolder, runTool } from './security-key-tools.ts'

/** Creates a key on the connected security key. The returned key only holds its handle. */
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
    // No passphrase: it would be visible in the process list.
    const args = ['-v', '-t', type === 'sk-ecdsa' ? 'ecdsa-sk' : 'ed25519-sk', '-C', comment, '-N', '', '-f', 'key']
    await runTool('ssh-keygen', [...args, ...options], { folder, pin, signal })
    return readFile(join(folder, 'key'))
  })
}

/** Loads the resident keys of the connected security key. */
export function loadFromSecurityKey(pin: string | undefined, signal: AbortSignal): Promise<PrivateKey[]> {
  return inOwnFolder(async (folder) => {
    const log = await runTool('ssh-keygen', ['-v', '-K', '-N', ''], { folder, pin, signal })
    const names = readdirSync(folder).filter((name) => name.startsWith('id_') && !name.endsWith('.pub'))
    // For a device that does not support resident keys, ssh-keygen exits successfully with an empty list.
    if (names.length === 0 && log.includes('does not support resident keys')) throw securityKeyError(log)
    return Promise.all(names.map((name) => readFile(join(folder, name))))
  })
}

function readFile(path: string): Promise<PrivateKey> {
  return readKeyFile(readFileSync(path, 'utf8')).open()
}
