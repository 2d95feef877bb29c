import { RpcError } from '#rpc/errors'
import type { AgentKeyInfo } from '#rpc/types'
import { agentIdentities, systemAgentPath } from '../ssh/agent.ts'
import { isCertificateType, readCertificate } from '../ssh/certificate.ts'
import { sha256Fingerprint } from '../ssh/public-key.ts'
import { SshReader } from '../ssh/wire.ts'

/** Lists the agent's keys by type, fingerprint and comment. */
export async function listAgentKeys(signal: AbortSignal, path = systemAgentPath()): Promise<AgentKeyInfo[]> {
  if (!path) throw new RpcError('NOT_FOUND', 'No SSH agent is running')
  const identities = await agentIdentities(path, '', signal)
  return identities.map(({ blob, comment }) => ({ ...describe(blob), comment }))
}

function describe(blob: Buffer): Omit<AgentKeyInfo, 'comment'> {
  try {
    const keyType = new SshReader(blob).text()
    const key = isCertificateType(keyType) ? readCertificate(blob).publicKey : blob
    return { keyType, fingerprint: sha256Fingerprint(key) }
  } catch {
    // An unknown key type. The agent may still log in with it.
    return { keyType: '', fingerprint: '' }
  }
}
