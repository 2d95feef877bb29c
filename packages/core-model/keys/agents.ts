import { z } from 'zod'

export const SshAgentSource = z.enum(['system', '1password', 'bitwarden', 'custom'])
export type SshAgentSource = z.infer<typeof SshAgentSource>

/** "auth-key" lets a server use only the key that logged in, "all-keys" also those of the host and its jump hosts. */
export const AgentForwarding = z.enum(['off', 'auth-key', 'all-keys'])
export type AgentForwarding = z.infer<typeof AgentForwarding>

/** Whether the first gives a server more keys than the second. */
export function forwardsMore(one: AgentForwarding, other: AgentForwarding): boolean {
  // From the least to the most.
  const { options } = AgentForwarding
  return options.indexOf(one) > options.indexOf(other)
}

export const WINDOWS_AGENT_PIPE = '\\\\.\\pipe\\openssh-ssh-agent'
const BITWARDEN_SOCK = '.bitwarden-ssh-agent.sock'

export type AgentEnvironment = {
  platform: string
  home: string
  sshAuthSock?: string | undefined
  customPath?: string | null
}

/** The possible sockets or pipes of this agent, best first. */
export function agentCandidates(source: SshAgentSource, env: AgentEnvironment): string[] {
  if (source === 'custom') return env.customPath ? [env.customPath] : []
  if (source === 'system' && env.sshAuthSock) return [env.sshAuthSock]
  if (env.platform === 'win32') return [WINDOWS_AGENT_PIPE]
  const home = env.home.replace(/\/+$/, '')
  const isMac = env.platform === 'darwin'
  switch (source) {
    case 'system':
      return []
    case '1password':
      return [
        isMac
          ? `${home}/Library/Group Containers/2BUA8C4S2C.com.1password/t/agent.sock`
          : `${home}/.1password/agent.sock`,
      ]
    case 'bitwarden':
      return isMac
        ? [`${home}/${BITWARDEN_SOCK}`, `${home}/Library/Containers/com.bitwarden.desktop/Data/${BITWARDEN_SOCK}`]
        : [
            `${home}/${BITWARDEN_SOCK}`,
            `${home}/snap/bitwarden/current/${BITWARDEN_SOCK}`,
            `${home}/.var/app/com.bitwarden.desktop/data/${BITWARDEN_SOCK}`,
          ]
  }
}

export type AgentPathProblem = 'empty' | 'notAbsolute' | 'otherComputer'

export function agentPathProblem(path: string, platform: string): AgentPathProblem | null {
  if (path.trim() === '') return 'empty'
  if (path.includes('\0')) return 'notAbsolute'
  if (platform !== 'win32') return path.startsWith('/') ? null : 'notAbsolute'
  const pipe = /^(?:\\\\\.\\pipe\\|\/\/\.\/pipe\/)(.*)$/s.exec(path)
  if (pipe) return /^[^\\/]+$/.test(pipe[1]!) ? null : 'notAbsolute'
  if (/^(?:\\\\|\/\/)/.test(path)) return 'otherComputer'
  return /^[A-Za-z]:[\\/]/.test(path) ? null : 'notAbsolute'
}
