/*
 * Creates a local, a remote and a dynamic forward in the window and sends real HTTP requests
 * through each to a small site on this machine. The test then drops the server's connections,
 * expects the forwards to recover, and deletes one rule while another keeps working. The steps
 * build on each other, as the ports returned by the first part are used again at the end.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { hostRecords } from '../core/sessions.ts'
import { accepts, freePort } from '../servers/servers.ts'
import { startSshServer } from '../servers/sshd.ts'

/**
 * A failed request makes curl exit with an error, which rejects here. Inside expect.poll that
 * leads to another attempt.
 */
const curl = async (...args: string[]) => (await promisify(execFile)('curl', ['-sS', '--noproxy', '', ...args])).stdout

test('a forward of each kind is created, used, restored after a dropped connection, and closed with its rule', async () => {
  const [server, application] = await Promise.all([startSshServer(), startApplication()])
  // The server is stopped even if ending the application fails.
  onTestFinished(() => application.end().finally(server.stop))
  const site = createServer((_request, response) => response.end('hello'))
  // Port 0 lets the system choose, so the address can be read only after the listening event.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void site.close())
  const sitePort = (site.address() as AddressInfo).port

  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const field = (name: string | RegExp) => page.getByRole('textbox', { name })
  const row = (name: string) => page.getByRole('option', { name: new RegExp(`^${name}`) })
  await button('Port forwarding').click()
  await page.getByText('Add a host first').waitFor()
  const [vault] = await invokeIn(page, 'vaults.list')
  for (const entity of Object.values(hostRecords(server, vault!))) await invokeIn(page, 'entities.save', { entity })

  async function makeAndStart(kind: string): Promise<number> {
    const port = await freePort()
    await button('New rule').click()
    await page.getByRole('radio', { name: new RegExp(`^${kind}`) }).click()
    await field('Rule name').fill(kind)
    await field(/^(Local|Remote) port/).fill(String(port))
    // A dynamic forward has no fixed destination, since the SOCKS client names one for each
    // connection.
    if (kind !== 'Dynamic') {
      await field('Destination host').fill('127.0.0.1')
      await field('Destination port').fill(String(sitePort))
    }
    await button('Create rule').click()
    await page.getByRole('region', { name: kind }).getByRole('button', { name: 'Start' }).click()
    return port
  }
  const isActive = (name: string) => row(name).getByText('Active').waitFor()

  const local = await makeAndStart('Local')
  // The first connection asks about the server's key; the later rules start without this question.
  await button('Trust & Continue').click()
  await isActive('Local')
  expect(await curl(`http://127.0.0.1:${local}/`)).toBe('hello')
  await button('Test').click()
  await page.getByText('The port accepted the connection').waitFor()

  const remote = await makeAndStart('Remote')
  await isActive('Remote')
  expect(await curl(`http://127.0.0.1:${remote}/`)).toBe('hello')

  const socks = await makeAndStart('Dynamic')
  await isActive('Dynamic')
  const throughProxy = () => curl('--socks5', `127.0.0.1:${socks}`, `http://127.0.0.1:${sitePort}/`)
  expect(await throughProxy()).toBe('hello')

  server.dropConnections()
  // Wait until the loss is noticed. Otherwise the next request might still succeed before the
  // forward had to be restored.
  await page.getByText('Last error').waitFor()
  await expect.poll(throughProxy).toBe('hello')

  await button('Delete').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  // Only the dynamic rule is deleted: its port must close, while the local forward still answers.
  await expect.poll(() => accepts(socks)).toBe(false)
  await expect.poll(() => curl(`http://127.0.0.1:${local}/`)).toBe('hello')
})
