/*
 * Keeps the open SFTP channels by id, for requests and for other areas that need their files.
 * Closing only asks the channel to end; its entry goes once `ended` settles, and from then on its
 * id is answered with NOT_FOUND.
 */
import { newId } from '#core-model/ids'
import { RpcError } from '#rpc/errors'
import type { Area } from '../area.ts'
import type { FilesOf } from '../files/files.ts'
import { localFiles } from '../files/local.ts'
import type { Connections } from '../ssh/connections.ts'
import { openSftp, type SftpChannel } from './open.ts'

export class SftpChannels {
  readonly #connections: Connections
  readonly #open = new Map<string, SftpChannel>()

  constructor(connections: Connections) {
    this.#connections = connections
  }

  readonly filesOf: FilesOf = (target) => (target.kind === 'local' ? localFiles : this.#get(target.sftpId).files)

  readonly capabilities = ['sftp'] as const

  readonly methods: Area['methods'] = {
    'sftp.open': async ({ connId, sudo, sftpId = newId() }, { signal }) => {
      const channel = await openSftp(this.#connections.get(connId), sudo, signal)
      this.#open.set(sftpId, channel)
      // A caller may choose the id and reuse it, so the end of an older channel must not remove
      // the newer one stored under it.
      void channel.ended.then(() => this.#open.get(sftpId) === channel && this.#open.delete(sftpId))
      return { sftpId, home: channel.files.home, transport: channel.transport, ...(sudo && { asRoot: true }) }
    },
    'sftp.close': ({ sftpId }) => this.#get(sftpId).close(),
  }

  #get(sftpId: string): SftpChannel {
    const channel = this.#open.get(sftpId)
    if (!channel) throw new RpcError('NOT_FOUND', 'The SFTP channel is closed')
    return channel
  }
}
