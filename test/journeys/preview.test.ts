/*
 * Opens an image from an SSH server in one window and tries the same address in a second one. The
 * address comes from a request of the first window, and it must not work anywhere else, even
 * within the same application.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { PNG } from '../main/files.ts'
import { hostRecords } from '../core/sessions.ts'
import { makeFolder, startSshServer } from '../servers/sshd.ts'

test('a remote image is shown only in the window that requested it', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const application = await startApplication()
  onTestFinished(() => application.end())
  const { page } = application
  const [vault] = await invokeIn(page, 'vaults.list')
  const { key, host } = hostRecords(server, vault!)
  for (const entity of [key, host]) await invokeIn(page, 'entities.save', { entity })
  // Accepts the prompts that the connection brings up, since nobody clicks in this test.
  await page.evaluate(`void velmarch.on('prompt.request', ({ promptId, kind }) =>
    velmarch.send('prompt.respond', { promptId, kind, response: { accept: true } }))`)
  const { sftpId } = await invokeIn(page, 'sftp.open', { hostId: host.id })
  const path = join(makeFolder(server), 'a.png')
  writeFileSync(path, PNG)
  const { url } = await invokeIn(page, 'preview.open', { target: { kind: 'sftp', sftpId }, path })
  // Gives the width of the image, which is 1 for this file, or 0 if it cannot be loaded.
  const width = `image = new Image(); image.src = '${url}'; image.decode().then(() => image.width, () => 0)`
  expect(await page.evaluate(width)).toBe(1)

  const [second] = await Promise.all([page.context().waitForEvent('page'), invokeIn(page, 'window.new')])
  await second.getByRole('navigation', { name: 'Main navigation' }).waitFor()
  expect(await second.evaluate(width)).toBe(0)
})
