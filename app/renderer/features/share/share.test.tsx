/*
 * Plays sharing through in a browser against a main process that the tests answer for, first as
 * the host and then as a guest. Each test keeps one share object, which `share.list` answers with
 * and `change` replaces and emits, so that a list request and the state events agree. Within a
 * test the steps build on each other: many checks hold only because of the state that earlier
 * steps left behind.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ShareStateView } from '#contract/ipc/views/share'
import type { AccountStatus } from '#core-model/account/account-records'
import { utf8 } from '#core-model/bytes'
import { DAY_MS } from '#core-model/expiry'
import { internalError } from '#core-model/errors'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { dialogButton } from '../../../../test/window/records.ts'
import { openWorkspace, LONG_TIMEOUT } from '../../../../test/window/workspace.ts'
import { openJoinShare } from '../../workspace/share/shares.ts'
import { tabs } from '../../workspace/tabs.ts'
import { registerSharing } from './register.ts'

const SIGNED_IN: AccountStatus = {
  mode: 'account',
  locked: false,
  serverUrl: 'https://sync.example.com',
  user: { id: 'ada', email: 'ada@example.com', name: 'Ada', totpEnabled: false },
}
/**
 * Fits the pattern in `invite.ts`: a `/share/` path, then a fragment of word characters, a dot,
 * and 36 hex digits or hyphens.
 */
const LINK = `https://sync.example.com/share/x#${'k'.repeat(43)}.00000000-0000-7000-8000-000000000000`
const BOB = { userId: 'bob', name: 'Bob', email: 'bob@example.com' }

/**
 * Calls `registerSharing` directly instead of importing `index.ts`, which drops the undo function
 * that is handed to `forThisTest` here. The given answers are spread last, so a test can also
 * replace the signed-in account.
 */
async function openSharing(answers: Answers = {}) {
  const workspace = await openWorkspace({ 'account.status': () => SIGNED_IN, ...answers })
  forThisTest(registerSharing())
  return workspace
}

test('a terminal is shared from its menu, and a guest is admitted, given control and removed', async () => {
  let share: ShareStateView = {
    shareId: 'h',
    role: 'host',
    sessionId: 's1',
    participants: [],
    waiting: [],
    controller: 'ada',
    hasControl: true,
    ended: false,
    expiresAt: Date.now() + DAY_MS,
    readOnly: false,
  }
  const { main, open } = await openSharing({
    'share.start': () => ({ shareId: 'h', inviteUrl: LINK }),
    'share.list': () => [share],
    'share.admit': () => {},
    'share.grantControl': () => {},
    'share.stop': () => {},
  })
  // The assignment inside the call keeps the merged share for later answers and later changes.
  // Changes therefore add up: once Bob is a participant, a change of the controller still carries
  // him.
  const change = (some: Partial<ShareStateView>) => main.emit('share.state', (share = { ...share, ...some }))
  await open()
  await page.getByRole('button', { name: /^Session menu/ }).click()
  await page.getByRole('menuitem', { name: 'Share session…' }).click()
  await page.getByRole('combobox', { name: 'Guests can' }).click()
  await page.getByRole('option', { name: 'Watch, and ask you for control' }).click()
  await dialogButton('Start sharing').click()
  await expect.element(page.getByRole('textbox', { name: 'Invite link' })).toHaveValue(LINK)
  // Guests who may ask for control need a share that is not read-only, so the option chosen above
  // has to arrive as `readOnly: false`.
  expect(main.asked('share.start')).toMatchObject([{ sessionId: 's1', readOnly: false }])
  await dialogButton('Close').click()

  change({ waiting: [BOB] })
  await expect.element(page.getByRole('alert')).toMatchTextContent(/Bob \(bob@example.com\) wants to join/)
  await userEvent.keyboard('{Control>}{Shift>}{Enter}{/Shift}{/Control}')
  await dialogButton('Let in').click()
  await dialogButton('Close').click()
  // The answer to `share.admit` changes nothing by itself. The test emits the outcome, with Bob
  // moved from the waiting list to the participants, and that has to clear the alert.
  change({ waiting: [], participants: [BOB] })
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  main.emit('share.controlRequest', { shareId: 'h', userId: 'bob', name: 'Bob' })
  await page.getByTitle('This session is shared').click()
  await expect.element(page.getByText('Bob asks for control.')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  // A guest who has left needs no answer.
  change({ participants: [] })
  await expect.element(page.getByText('Bob asks for control.')).not.toBeInTheDocument()
  // The step before left the share without participants, so Bob has to be back before control can
  // go to him.
  change({ participants: [BOB] })
  await dialogButton('Give control').click()
  expect(main.asked('share.grantControl')).toEqual([{ shareId: 'h', userId: 'bob' }])
  // A function, because the terminal redraws its rows and each poll has to count them again.
  const rows = () => document.querySelectorAll('.xterm-rows > div').length
  const own = rows()
  // The size is derived from the terminal's own rows, so it differs in any window: with 30 rows of
  // its own, the terminal has to grow to 50.
  change({ controller: 'bob', hasControl: false, size: { cols: 200, rows: own + 20 } })
  await expect.poll(rows).toBe(own + 20)
  // `size` has to be named here. Left out, the merge would keep the guest's size, and the terminal
  // would not return to its own rows.
  change({ controller: 'ada', hasControl: true, size: undefined })
  await expect.poll(rows).toBe(own)

  await dialogButton('End sharing').click()
  // The first click only asks for confirmation. Both buttons have the same name, so the second one
  // is looked up inside the confirming dialog.
  await page.getByRole('dialog', { name: 'End sharing?' }).getByRole('button', { name: 'End sharing' }).click()
  // No `share.state` event is emitted after the stop, so the way back to the start has to follow
  // from the answer alone.
  await expect.element(dialogButton('Start sharing')).toBeVisible()
})

test('a guest sees the terminal in the size of its host, types only with control, and leaves by closing the pane', async () => {
  let share: ShareStateView = {
    shareId: 'g',
    role: 'guest',
    paneId: 'share-g',
    participants: [{ userId: 'ada', name: 'Ada' }],
    controller: 'ada',
    hasControl: false,
    ended: false,
    size: { cols: 200, rows: 60 },
  }
  // Joining fails at first, to show that the error is displayed and the form can be sent again.
  // The answer is replaced further down.
  const { main } = await openSharing({
    'share.join': () => Promise.reject(internalError('SHARE_CONNECT_FAILED', 'Could not reach the share relay')),
    'share.list': () => [share],
    'share.requestControl': () => {},
    'share.write': () => ({ accepted: true }),
    'share.resize': () => ({ accepted: true }),
    'share.stop': () => {},
  })
  const change = (some: Partial<ShareStateView>) => main.emit('share.state', (share = { ...share, ...some }))
  openJoinShare()
  const field = page.getByRole('textbox', { name: 'Invite link' })
  await field.fill('https://example.com')
  await dialogButton('Join').click()
  await expect.element(page.getByText("That doesn't look like a Velmarch share link.")).toBeVisible()
  // The spaces around the link test that it is trimmed, as happens with pasted text.
  await field.fill(` ${LINK} `)
  await dialogButton('Join').click()
  await expect.element(page.getByText('Could not reach the share relay')).toBeVisible()
  main.answers['share.join'] = () => ({ shareId: 'g', paneId: 'share-g' })
  // Output that arrives before the join is answered must not be lost. It has to appear joined with
  // the later piece, as `early bird`.
  main.emit('share.output', { shareId: 'g', data: utf8('early ') })
  await dialogButton('Join').click()

  const line = page.getByText('early bird')
  main.emit('share.output', { shareId: 'g', data: utf8('bird') })
  await expect.element(line, LONG_TIMEOUT).toBeInTheDocument()
  const rows = () => document.querySelectorAll('[data-terminal-surface="share-g"] .xterm-rows > div').length
  // 60 is the host's row count from the share, not what would fit the guest's pane.
  await expect.poll(rows).toBe(60)
  const request = page.getByRole('button', { name: 'Request control' })
  await expect.element(request).toBeVisible()
  change({ readOnly: true })
  await expect.element(request).not.toBeInTheDocument()
  change({ readOnly: false, hostLocked: true })
  await expect.element(page.getByText('View only: the host has locked Velmarch')).toBeVisible()
  change({ hostLocked: false })
  await page.getByText('Shared session').first().click()
  // Typed without control, so these letters must not reach `share.write`. The check of the written
  // keys near the end proves it.
  await userEvent.keyboard('no')
  // Shift+Tab has to move the focus out of the terminal instead of being taken as input, or
  // keyboard users could not reach the buttons.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(page.getByRole('button', { name: 'Leave' })).toHaveFocus()
  await page.getByRole('button', { name: 'Request control' }).click()
  await expect.element(page.getByRole('button', { name: 'Request sent…' })).toBeDisabled()
  change({ controller: 'me', hasControl: true })
  // With control, the guest's own pane sets the size. It is reported once, with fewer rows than
  // the host's 60.
  await expect.poll(() => main.asked('share.resize')).toHaveLength(1)
  expect(main.asked('share.resize')[0]!.rows).toBeLessThan(60)
  // Nothing has clicked the terminal since the request button was pressed, so gaining control has
  // to bring the focus back to it.
  await userEvent.keyboard('yes')
  // Only the host's terminal answers these queries.
  main.emit('share.output', { shareId: 'g', data: utf8('\x1b[c\x1b[6n done') })
  // The text comes after the two queries in the same output, so seeing it shows that the terminal
  // has processed them. Without this wait the next check could pass merely by running too early.
  await expect.element(page.getByText(/done/)).toBeInTheDocument()
  // One list covers three rules: `no` was not sent, `yes` was sent key by key, and the guest's
  // terminal did not answer the queries.
  expect(main.asked('share.write').map(({ data }) => data)).toEqual(['y', 'e', 's'])

  change({ ended: true, hasControl: false, lost: true })
  await expect.element(page.getByText('The connection to this shared session was lost')).toBeVisible()
  // The merge keeps earlier fields, so `lost` is cleared explicitly to leave expiry as the one
  // reason for the end.
  change({ lost: undefined, expired: true })
  await expect.element(page.getByText("This shared session's invite has expired")).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  // The share is made live again, so that closing the pane has to leave it, with exactly one stop
  // in the whole test.
  change({ ended: false, expired: undefined })
  tabs.closePane('share-g')
  await expect.poll(() => main.asked('share.stop')).toEqual([{ shareId: 'g' }])
})
