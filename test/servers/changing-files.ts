import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { packetSplitter } from '#core/sftp/packets'
import { SshReader, uint32 } from '#core/ssh/wire'
import { startScriptedServer } from './scripted-ssh.ts'
import type { Login } from './sshd.ts'

/**
 * Serves the files of this computer, and calls `before` with each request and its path or handle: what a host has
 * answered may be different a moment later.
 */
export function startChangingServer(like: Login, before: (type: number, path: string) => void): Promise<Login> {
  return startScriptedServer(like, (client) =>
    client.on('session', (acceptSession) =>
      acceptSession().on('subsystem', (acceptSubsystem) => {
        const channel = acceptSubsystem()
        const program = spawn('/usr/lib/openssh/sftp-server')
        const forward = packetSplitter((request) => {
          const reader = new SshReader(request.subarray(5))
          // The first packet has neither an id nor a path.
          if (!reader.isAtEnd) before(request[0]!, reader.text())
          program.stdin.write(Buffer.concat([uint32(request.length), request]))
        })
        channel.on('data', forward).on('close', () => program.kill())
        program.stdout.pipe(channel)
        void once(program, 'close').then(() => channel.end())
      }),
    ),
  )
}
