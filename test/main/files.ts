/*
 * Extends a test container with hosts that can be connected to without answering prompts by hand.
 * A timer looks for open prompts and accepts new host keys, while the added methods save a host
 * record for a running server, directly or through a slow line. The timer and the lines stop when
 * the test finishes.
 */
import { onTestFinished } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import { containerForTest, type TestContainer, type TestOptions } from './container.ts'
import { type SlowLine, startSlowLine } from '../servers/servers.ts'
import { hostRecords } from '../core/sessions.ts'
import type { SshServer } from '../servers/sshd.ts'

/** An image of one pixel. */
export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

interface ContainerWithHosts extends TestContainer {
  addHost: (server: SshServer, fields?: Partial<Host> & { port?: number }) => Promise<string>
  /** Behind a connection so slow that no large file gets through before `line.open()`. */
  addSlowHost: (server: SshServer) => Promise<{ hostId: string; line: SlowLine }>
}

/** Starts the main process, with a person who trusts every new host. Closed after the test. */
export async function containerWithHosts(options?: TestOptions): Promise<ContainerWithHosts> {
  const main = await containerForTest(options)
  const trusting = setInterval(() => {
    for (const { promptId, kind } of main.container.prompts.openPrompts())
      if (kind === 'hostkey-new') void main.send('prompt.respond', { promptId, kind, response: { accept: true } })
  }, 10)
  onTestFinished(() => clearInterval(trusting))

  // `port` is split from the other fields because it belongs in the host's config, while the rest
  // overwrites fields of the record itself.
  const addHost: ContainerWithHosts['addHost'] = async (server, { port = server.port, ...fields } = {}) => {
    const { entities, vaults } = main.container.app
    const { key, host } = hostRecords(server, await vaults.personal(), { sshPort: port })
    await entities.save(key)
    return (await entities.save({ ...host, ...fields })).id
  }
  const addSlowHost = async (server: SshServer) => {
    const line = await startSlowLine(server.port, 500_000)
    onTestFinished(line.stop)
    // The host points to the port of the line, not of the server, so its traffic has to pass the
    // slow line.
    return { line, hostId: await addHost(server, { port: line.port }) }
  }
  // Extending `main` itself keeps its `container` getter live. A spread copy would hold on to the
  // container of this moment.
  return Object.assign(main, { addHost, addSlowHost })
}
