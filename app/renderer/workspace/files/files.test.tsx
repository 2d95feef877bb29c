/*
 * Runs the transfer store and the pane channels against a fake bridge that answers for the main
 * process. Every test mounts the sync hook through follow; the channel tests do so through serve,
 * which also numbers the channels it opens. Assertions read the store, the recorded requests and
 * the calls of onDone, and poll where a result arrives in a later promise step.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { type Answers, installFakeBridge } from '../../../../test/window/bridge.ts'
import { transferView } from '../../../../test/window/files.ts'
import { forgetPaneTarget, openPaneTarget, paneChannels, releasePaneChannels, releasePaneTarget } from './targets.ts'
import { type TransferItem, transfers, useTransfersStore, useTransfersSync } from './transfers.ts'

const { src, dst } = transferView()
const started = (xferId: string) => ({ xferId, totalBytes: 100, totalFiles: 1 })
const states = () => transfers.list().map(({ xferId, status }) => `${xferId} ${status}`)

async function follow(answers: Answers) {
  // The store is module state, so its items would leak into the next test.
  onTestFinished(() => useTransfersStore.setState(useTransfersStore.getInitialState()))
  // Installed before the hook is rendered, because its effect asks for the list at once. While
  // xfer.get gives null, a started item stays running.
  const main = installFakeBridge({
    'xfer.start': () => started('x1'),
    'xfer.list': () => [],
    'xfer.get': () => null,
    ...answers,
  })
  const onDone = vi.fn<(item: TransferItem) => void>()
  await renderHook(() => useTransfersSync(onDone))
  return { main, onDone }
}

describe('the transfers of a window', () => {
  test('finishes one that ended before its start was answered, exactly once', async () => {
    const { main, onDone } = await follow({})
    main.answers['xfer.get'] = () => transferView({ status: 'ok' })
    await transfers.start(src, dst)
    await expect.poll(states).toEqual(['x1 ok'])

    const figures = { bytesDone: 1, filesDone: 0, currentPath: '', rateBps: 1, etaMs: null }
    // None of these events changes anything: x1 is already finished, and an unknown id never
    // creates an item.
    main.emit('xfer.progress', { ...started('x1'), ...figures })
    main.emit('xfer.progress', { ...started('of another window'), ...figures })
    main.emit('xfer.done', { xferId: 'x1', status: 'ok', skipped: 0 })
    expect(states()).toEqual(['x1 ok'])
    expect(onDone).toHaveBeenCalledOnce()
  })

  test('keeps a transfer that was started before the first list arrived', async () => {
    const firstList = Promise.withResolvers<TransferItem[]>()
    await follow({ 'xfer.list': () => firstList.promise })
    await transfers.start(src, dst)
    // Adopted views go in front of the items already held, so x1 stays last.
    firstList.resolve([transferView({ xferId: 'older', status: 'paused' })])
    await expect.poll(states).toEqual(['older paused', 'x1 running'])
  })

  test('replaces a failed one by its retry, and reports an immediate failure of that', async () => {
    const error = { code: 1, kind: 'SFTP_FAILURE', message: 'Disk full' }
    const { main, onDone } = await follow({
      'xfer.list': () => [transferView({ status: 'failed' }), transferView({ xferId: 'other' })],
      'xfer.retry': () => started('x2'),
    })
    await expect.poll(states).toHaveLength(2)
    // The retry reads this view twice: first for its source and destination, then after tracking
    // x2, where the failed status ends it.
    main.answers['xfer.get'] = () => transferView({ xferId: 'x2', status: 'failed', error })
    await transfers.retry('x1')
    await expect.poll(states).toEqual(['other running', 'x2 failed'])
    // Adopting the failed x1 from the list emits nothing, so the one call is for x2.
    expect(onDone).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ error }))
  })
})

describe('the channels of a window', () => {
  // A new id for each call, since the map of channels outlives a test.
  const host = () => ({ kind: 'host', hostId: newId(), label: 'web' }) as const

  async function serve(answers: Answers = {}) {
    let count = 0
    const { main } = await follow({ 'sftp.open': () => ({ sftpId: `s${++count}`, home: '/' }), ...answers })
    return { main, closed: () => main.asked('sftp.close').map(({ sftpId }) => sftpId) }
  }

  test('are shared, survive a reconnect with their owners, and close with the last owner after their transfers', async () => {
    const cancelled = Promise.withResolvers<Record<string, never>>()
    const { main, closed } = await serve({ 'xfer.cancel': () => cancelled.promise })
    const target = host()
    // Both calls reach the same hold before either is answered, so only s1 is opened.
    const [{ fsTarget: lost }] = await Promise.all([openPaneTarget(target, 'a'), openPaneTarget(target, 'b')])
    // Closes s1 but passes both owners to a new hold, which the next open fills with s2.
    forgetPaneTarget(target, lost)
    const { fsTarget } = await openPaneTarget(target, 'a')
    // A late report of the same loss: the hold now has s2, not s1, so it stays.
    forgetPaneTarget(target, lost)
    expect(await openPaneTarget(target, 'b')).toMatchObject({ fsTarget })
    expect([closed(), paneChannels('a')]).toEqual([['s1'], []])

    releasePaneTarget('a stranger', target)
    releasePaneChannels('b')
    expect(paneChannels('a')).toEqual(['s2'])
    await transfers.start(src, { target: fsTarget, dir: '/' })
    // With the last owner gone, x1 is cancelled first, and s2 closes only after that request has
    // settled.
    releasePaneChannels('a')
    await expect.poll(() => main.asked('xfer.cancel')).toEqual([{ xferId: 'x1' }])
    expect(closed()).toEqual(['s1'])
    cancelled.resolve({})
    await expect.poll(closed).toEqual(['s1', 's2'])
  })

  test('are closed if they open after their pane was closed', async () => {
    const { main, closed } = await serve()
    // Not awaited, so the release finds no channel id to close. When s1 arrives its hold is gone,
    // and the opening code closes it.
    const opening = openPaneTarget(host(), 'a')
    releasePaneChannels('a')
    await opening
    await expect.poll(closed).toEqual(['s1'])
    expect(main.asked('session.cancelConnect')).toHaveLength(1)
  })

  test('are replaced by the saved host after the session has ended, if there is one', async () => {
    await serve({
      'sftp.open': (input) => {
        if ('sessionId' in input) throw internalError('NOT_FOUND')
        return { sftpId: 'of the host', home: '/' }
      },
    })
    const session = { kind: 'session', sessionId: newId(), label: 'web' } as const
    // The connectionId gives this target its own key, so the session without a host below cannot
    // reuse its channel.
    const opened = await openPaneTarget({ ...session, connectionId: 'a', hostId: newId() })
    expect(opened.fsTarget).toEqual({ kind: 'sftp', sftpId: 'of the host' })
    await expect(openPaneTarget(session)).rejects.toMatchObject({ code: 'NOT_FOUND' })
  })
})
