import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import { findProgram } from '../programs.ts'
import { md5Fingerprint, sha256Fingerprint } from '../ssh/public-key.ts'
import { listAgentKeys } from './agent-keys.ts'
import { describeNewKey, generateKey } from './generate.ts'
import { readKeyFile } from './key-file.ts'
import { keyFacts, keyInfo } from './key-types.ts'
import { writeOpenSshFile } from './openssh-file.ts'
import { readCertificateLine, readPublicLine } from './public-line.ts'
import { loadFromSecurityKey } from './security-keys.ts'
import { signCertificate } from './sign-certificate.ts'

export function keys(): Area {
  return {
    capabilities: ['agent', ...(findProgram('ssh-keygen') ? (['fido2'] as const) : [])],
    methods: {
      'keys.generate': (request, { signal }) => generateKey(request, signal),
      async 'keys.loadSecurityKeys'({ pin, passphrase }, { signal }) {
        const loaded = await loadFromSecurityKey(pin, signal)
        return { keys: await Promise.all(loaded.map((key) => describeNewKey(key, passphrase))) }
      },
      'keys.parse': parse,
      async 'keys.changePassphrase'({ privateKey, oldPassphrase, newPassphrase }) {
        const key = await readKeyFile(privateKey).open(oldPassphrase)
        return { privateKey: await writeOpenSshFile(key, newPassphrase) }
      },
      'keys.fingerprint'({ publicKey }) {
        const { blob } = readPublicLine(publicKey)
        return { sha256: sha256Fingerprint(blob), md5: md5Fingerprint(blob), ...keyFacts(blob) }
      },
      'keys.parseCert': ({ data }) => readCertificateLine(data).info,
      'keys.signCert': signCertificate,
      'agent.list': async ({ path }, { signal }) => ({ keys: await listAgentKeys(signal, path) }),
      // No supported platform has a hardware key store that the core can reach.
      'hwkey.list': () => ({ keys: [] }),
      'hwkey.generate': refuseHardwareKey,
      'hwkey.delete': refuseHardwareKey,
    },
  }
}

function refuseHardwareKey(): never {
  throw new RpcError('KEY_UNSUPPORTED', 'This computer has no store for hardware keys')
}

async function parse({ data, passphrase }: Params<'keys.parse'>): Promise<Result<'keys.parse'>> {
  const { format, isEncrypted, blob, open } = readKeyFile(data)
  const isPutty = format === 'ppk2' || format === 'ppk3'
  // A PuTTY key is converted, which takes its passphrase.
  if (isEncrypted && !passphrase && blob && !isPutty) return { ...keyInfo(blob, '', true), format }
  const key = await open(passphrase)
  const info = { ...keyInfo(key.blob, key.comment, isEncrypted), format }
  if (!isPutty) return info
  return { ...info, normalizedPrivateKey: await writeOpenSshFile(key, isEncrypted ? passphrase : undefined) }
}
