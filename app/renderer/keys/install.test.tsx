/*
 * Runs the whole install dialog in a window whose requests are answered by the test. A helper
 * opens it with a key already chosen, picks two hosts that share an identity and starts the run.
 * The tests then check which requests were made and which records were saved. Some hold back the
 * first answer to act in the middle of a run.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import type { Entity } from '#core-model/records/entities'
import { hostIn, identityIn, keyIn, vaultWith } from '../../../test/profile/records.ts'
import { seriousFindings } from '../../../test/window/axe.ts'
import type { Answers } from '../../../test/window/bridge.ts'
import { destination, forThisTest, openWindow } from '../../../test/window/frame.tsx'
import { dialogButton, field, option, recordAnswers } from '../../../test/window/records.ts'
import { registerNav } from '../frame/registry.ts'
import { useJobs } from '../state/prompts.ts'
import { KeyInstallDialog } from './KeyInstallDialog.tsx'

const own = vaultWith('owner')
const [work, spare] = [keyIn(own, { label: 'work' }), keyIn(own, { label: 'spare' })]
const ops = identityIn(own, { label: 'ops', username: 'deploy' })
/**
 * Neither host has a user name of its own; both get “deploy” from ops.
 */
const [web, db] = [
  hostIn(own, { label: 'web', config: { identityId: ops.id } }),
  hostIn(own, { label: 'db', config: { identityId: ops.id } }),
]
const ADDED = { outcome: 'added', createdDir: false, createdFile: false } as const

/**
 * Has to unmount the dialog on close, since it is the unmounting that aborts the run.
 */
function Opener() {
  const [isOpen, setOpen] = useState(true)
  return isOpen && <KeyInstallDialog keyId={work.id} onClose={() => setOpen(false)} />
}

/**
 * The given answers are spread last, so a test can replace the default one for the installation.
 */
async function install(answers: Answers, records: Entity[] = [work, spare, ops, web, db]) {
  forThisTest(registerNav({ ...destination('hosts', 1), component: Opener }))
  const main = await openWindow({ ...recordAnswers([own], records), 'keys.installOnHost': () => ADDED, ...answers })
  await field('web').click()
  await field('db').click()
  await dialogButton('Install').click()
  return main
}

test('a failed host does not stop the others, and only that one is retried', async () => {
  // The first request fails and later ones succeed, which gives 1 added and 1 failed.
  const answer = vi
    .fn(() => ADDED)
    .mockImplementationOnce(() => {
      throw internalError('UNAVAILABLE', 'No route')
    })
  const main = await install({ 'keys.installOnHost': answer })
  await expect.element(page.getByText('Done: 1 added, 0 already present, 1 failed.')).toBeVisible()
  await expect.element(page.getByText('Failed: No route')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  await dialogButton('Try the failed hosts again').click()
  await expect.element(dialogButton('Use this key for db')).toBeEnabled()
  // The run starts with db although web was clicked first, so the failure hits db. The third
  // request is the retry, which leaves web alone.
  expect(main.asked('keys.installOnHost').map(({ hostId }) => hostId)).toEqual([db.id, web.id, db.id])

  // Another key makes the old results invalid, so the offers to use the key must go.
  await field('Key').click()
  await option('spare · Ed25519').click()
  await expect.element(dialogButton('Use this key for web')).not.toBeInTheDocument()
})

test('closing the dialog stops the run before the next host', async () => {
  // Stays open until the test resolves it, so the dialog closes while the first host is still
  // running.
  const first = Promise.withResolvers<typeof ADDED>()
  const main = await install({ 'keys.installOnHost': () => first.promise })
  await dialogButton('Close').click()
  first.resolve(ADDED)
  // Gives the run time to go on to the next host, which would show up as a second request.
  await new Promise(requestAnimationFrame)
  expect(main.asked('keys.installOnHost')).toHaveLength(1)
})

test('the question of a host can stop the run', async () => {
  const first = Promise.withResolvers<typeof ADDED>()
  const main = await install({ 'keys.installOnHost': () => first.promise })
  await expect.element(page.getByText('Waiting')).toBeVisible()
  // The request carries the id under which the run registered its job, so the job can be found and
  // cancelled from outside the dialog.
  const job = useJobs.getState()[main.asked('keys.installOnHost')[0]?.jobId ?? '']
  expect(job?.cancelLabel).toBe('Stop installing')
  job?.cancel()
  first.resolve(ADDED)
  // The running request still finishes and counts as added. The host that was waiting is dropped
  // from the list and is not counted as failed.
  await expect.element(page.getByText('Done: 1 added, 0 already present, 0 failed.')).toBeVisible()
  await expect.element(page.getByText('Waiting')).not.toBeInTheDocument()
  expect(main.asked('keys.installOnHost')).toHaveLength(1)
})

test('a host that no longer uses its identity keeps the user name, and newer changes', async () => {
  const records = [work, ops, web, db]
  const main = await install({}, records)
  // Changes the host after the window has opened. The save must contain this note, so it may not
  // be built from the old copy alone.
  records[2] = { ...web, notes: 'from a colleague' }
  await dialogButton('Use this key for web').click()
  await dialogButton('Use on this host only').click()
  await expect
    .poll(() => main.asked('entities.save'))
    .toMatchObject([
      {
        entity: {
          id: web.id,
          notes: 'from a colleague',
          config: { identityId: null, keyId: work.id, username: 'deploy' },
        },
      },
    ])
})

test('a host with a deleted identity drops it, because the key would otherwise not be used', async () => {
  // The identity ops is left out, but both hosts still refer to it. No question is asked, as there
  // is no identity left to change.
  const main = await install({}, [work, web, db])
  await dialogButton('Use this key for web').click()
  await expect
    .poll(() => main.asked('entities.save'))
    .toMatchObject([{ entity: { config: { identityId: null, keyId: work.id } } }])
})

test('changing the identity changes the login of all its hosts', async () => {
  const main = await install({})
  await dialogButton('Use this key for web').click()
  await dialogButton('Change identity ops (2 hosts)').click()
  // The click was for web, but db uses the same identity and is done as well. One save is
  // expected, that of the identity; the hosts stay untouched.
  await expect.element(dialogButton('Use this key for db')).toBeDisabled()
  expect(main.asked('entities.save')).toMatchObject([{ entity: { id: ops.id, keyId: work.id } }])
})
