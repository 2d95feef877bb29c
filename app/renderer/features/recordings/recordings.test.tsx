/*
 * Drives the recordings screen in a browser, with functions in place of the main process that
 * answer its requests. `castOf` writes a recording, `answerOf` packs it as a reply and `open`
 * shows the list; the tests then click, type and compare what the page and the terminal show. Some
 * keep the list or the recording's text in a variable and change it halfway: `refresh` makes the
 * screen fetch the list again, while new text arrives with the next read.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import type { CastEvent } from '#core-model/terminal/asciicast'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LOCKED, openWindow, UNLOCKED } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { recordingOf } from '../../../../test/window/recordings.ts'
import { dialogButton, option } from '../../../../test/window/records.ts'
import './index.ts'

/**
 * One JSON value per line, the header first. Event times are seconds since the start. Without
 * events only the header is left, which is a valid but empty recording.
 */
const castOf = (...events: CastEvent[]) =>
  [{ version: 2, width: 80, height: 24 }, ...events].map((line) => JSON.stringify(line)).join('\n')

/**
 * Raw deflate, because that is what the player's worker inflates. The whole recording is returned
 * whatever range was requested, so this suits recordings that are read as a single piece.
 */
async function answerOf(cast: string) {
  const deflated = new Blob([cast]).stream().pipeThrough(new CompressionStream('deflate-raw'))
  return { cast: await new Response(deflated).bytes() }
}

/** Opens the screen. Changes of `recordings` show after an event from the main process. */
async function open(recordings: SessionRecording[], answers: Answers = {}) {
  // The list is answered with the array itself, so a test that replaces an element changes the
  // next answer. `answers` comes last and can override it.
  const main = await openWindow({ 'recordings.list': () => recordings, ...answers })
  return { main, refresh: () => main.emit('recordings.changed', {}) }
}
/**
 * The rows are joined without line breaks, so "first" above "third" reads "firstthird". It is
 * undefined until a terminal exists, which polling tolerates.
 */
const screen = () => document.querySelector('.xterm-rows')?.textContent.trim()
const matches = () => page.getByRole('list', { name: 'Matches' })

test('a recording is played and searched, and a match jumps to where it was printed', async () => {
  const cast = castOf(
    [0, 'o', 'first\r\n'],
    [1, 'i', 'third'],
    [300, 'o', '\x1b[1mthird\x1b[0m\r\n'],
    [600, 'o', '\x1b[2Jlast'],
  )
  await open([recordingOf('web')], { 'recordings.read': () => answerOf(cast) })
  await option('web').click()
  await page.getByRole('searchbox', { name: 'Search the recording' }).fill('THIRD')
  // The pause before the match is cut while idle time is skipped, so it is listed at 0:02. With
  // skipping off it is at 300 / 60 = 5 minutes.
  await expect.element(matches()).toHaveTextContent('0:02third')
  expect(await seriousFindings()).toEqual([])
  await page.getByRole('checkbox', { name: 'Skip idle time' }).click()
  await expect.element(matches()).toHaveTextContent('5:00third')
  // Clicking needs exactly one button, so this also proves that the typed "third" of the input
  // event is no match.
  await matches().getByRole('button').click()
  await expect.poll(screen).toBe('firstthird')

  // The last event clears the screen before it prints, so nothing of the earlier output remains.
  await page.getByRole('slider', { name: 'Position' }).fill('600')
  await expect.poll(screen).toBe('last')
  // Playing from the end starts again at the beginning. The screen then stays at "first", since
  // the next output is 300 seconds away.
  await button('Play').click()
  await expect.poll(screen).toBe('first')
})

test('a match is scrolled into view in the colours of a terminal, and the recording goes on below', async () => {
  const lines = Array.from({ length: 300 }, (_, at) => (at % 100 === 50 ? `ERROR ${at}\r\n` : 'line\r\n'))
  const cast = castOf([0, 'r', '80x60'], [0, 'o', lines.join('')], [1, 'o', 'last'])
  await open([recordingOf('web')], { 'recordings.read': () => answerOf(cast) })
  await option('web').click()
  await page.getByRole('searchbox', { name: 'Search the recording' }).fill('error')
  await matches().getByRole('button').nth(1).click()
  // The highlight gives the found word an element of its own, whose text is exactly "ERROR",
  // without the number. The errors are 100 lines apart and the terminal has 60 rows, so no other
  // one is on the screen.
  const match = page.getByText('ERROR', { exact: true })
  await expect.element(match).toBeInViewport()
  await expect.poll(screen).toContain('ERROR 150')
  expect(match.element().getAttribute('style')).toContain('color')
  // New output has to end the stay at the match: the terminal scrolls to its bottom, and the area
  // follows the cursor.
  await page.getByRole('slider', { name: 'Position' }).fill('1')
  await expect.poll(screen).toMatch(/last$/)
  const last = page.getByText('last', { exact: true })
  await expect.element(last).toBeInViewport()
  // The font grows with the window.
  await page.viewport(1600, 900)
  await expect.element(last).toBeInViewport()
})

test.each([
  ['no asciicast', 'This recording could not be read.'],
  [castOf(), 'Nothing was recorded'],
])('%j cannot be played', async (cast, notice) => {
  await open([recordingOf('web')], { 'recordings.read': () => answerOf(cast) })
  await option('web').click()
  await expect.element(page.getByText(notice)).toBeVisible()
})

test('recordings that are only skipped in the list are not loaded completely', async () => {
  const gate = Promise.withResolvers<void>()
  // 1600 chunks make 1600 / 16 = 100 pieces, far more than the four requests that run at once.
  const long = recordingOf('long', { chunkCount: 1600 })
  const { main } = await open([long, recordingOf('second'), recordingOf('third')], {
    'recordings.read': async ({ id }) => {
      if (id === long.id) await gate.promise
      return answerOf(castOf())
    },
  })
  const readsOfLong = () => main.asked('recordings.read').filter(({ id }) => id === long.id).length
  await option('long').click()
  await expect.poll(readsOfLong).toBeGreaterThan(0)
  // Until the gate opens no reader gets an answer, so none can ask for its next piece and the
  // number stands still.
  const before = readsOfLong()
  for (const name of ['second', 'third']) {
    await option(name).click()
    await expect.element(page.getByRole('region', { name }).getByText('Nothing was recorded')).toBeVisible()
    // The gate opens once another recording is shown. The readers of the long one then get their
    // answers, find their signal aborted and stop. Resolving it again in the second round does
    // nothing, but that round leaves time for a wrong request to show up.
    gate.resolve()
  }
  expect(readsOfLong()).toBe(before)
})

test('a recording whose loading was interrupted by a lock is shown after the unlock', async () => {
  let isLocked = true
  const { main } = await open([recordingOf('web')], {
    'recordings.read': () =>
      isLocked ? Promise.reject(internalError('LOCKED', 'Velmarch is locked')) : answerOf(castOf()),
  })
  await option('web').click()
  await expect.element(page.getByText('Velmarch is locked')).toBeVisible()
  main.emit('lock.state', LOCKED)
  // Changed before the unlock is announced, because the screen reads again at that event and would
  // otherwise be refused once more.
  isLocked = false
  main.emit('lock.state', UNLOCKED)
  await expect.element(page.getByText('Nothing was recorded')).toBeVisible()
})

test('a recording that grows while it is watched goes on, and its longer text is read on request', async () => {
  const recordings = [recordingOf('web', { live: true, byteLength: 10 })]
  let cast = castOf([0, 'o', 'first'], [1, 'o', ' second'])
  const { main, refresh } = await open(recordings, { 'recordings.read': () => answerOf(cast) })
  await option('web').click()
  const search = page.getByRole('searchbox', { name: 'Search the recording' })
  await search.fill('second')
  await matches().getByRole('button').click()
  await expect.poll(screen).toBe('first second')

  cast = castOf([0, 'o', 'first'], [1, 'o', ' second'], [2, 'o', ' second again'])
  // The larger size tells the screen that there is more to load; the new text alone would go
  // unnoticed.
  recordings[0] = { ...recordings[0]!, byteLength: 20 }
  refresh()
  await button('Load what has been recorded since').click()
  await expect.poll(() => matches().getByRole('button').length).toBe(2)
  await expect.element(search).toHaveValue('second')
  // The position is kept after loading, so the output of second 2 is not shown yet.
  await expect.poll(screen).toBe('first second')
  // One read when it was opened and one on request: the refresh itself reads nothing.
  expect(main.asked('recordings.read')).toHaveLength(2)
})

test('an export warns, asks for a file, and shows why it failed', async () => {
  const { main } = await open([recordingOf('web 01', { part: 2, input: true })], {
    'recordings.read': () => answerOf(castOf()),
    'dialog.saveFile': ({ defaultPath }) => ({ canceled: false, path: `/home/ada/${defaultPath}` }),
    'recordings.export': () => Promise.reject(internalError('POLICY_LOCKED', 'Ops blocks exports')),
  })
  await option('web 01').click()
  await button('Export .cast…').click()
  await expect.element(page.getByText(/It also contains what was typed\.$/)).toBeVisible()
  await dialogButton('Export').click()
  await expect.element(page.getByText('Ops blocks exports')).toBeVisible()
  // The space in the label becomes a hyphen, and "-part2" is added because the part is greater
  // than 1.
  expect(main.asked('recordings.export')[0]?.path).toBe('/home/ada/web-01-2026-03-05-0907-part2.cast')
})

test('a recording can be shown once something is saved of it, and deleted once it has ended', async () => {
  // An empty label is listed as "Local terminal". Live with zero bytes means that nothing has been
  // saved yet.
  const recordings = [recordingOf('', { protocol: 'local', live: true, byteLength: 0 }), recordingOf('web')]
  const { main, refresh } = await open(recordings, {
    'recordings.read': () => answerOf(castOf()),
    'recordings.delete': ({ ids }) =>
      void recordings.splice(0, 1, ...recordings.slice(0, 1).filter(({ id }) => !ids.includes(id))),
  })
  await expect.element(button('Delete')).toBeDisabled()
  await expect.element(button('Show here')).not.toBeInTheDocument()
  // Some bytes are enough to show it, but it cannot be deleted while it is live.
  recordings[0] = { ...recordings[0]!, byteLength: 9 }
  refresh()
  await button('Show here').click()
  await expect.element(button('Delete')).toBeDisabled()
  recordings[0] = { ...recordings[0]!, live: false }
  refresh()
  await button('Delete').click()
  await dialogButton('Delete').click()
  await expect.element(page.getByText('No recording selected')).toBeVisible()
  await expect.element(option('Local terminal')).not.toBeInTheDocument()
  expect(main.asked('recordings.delete')).toHaveLength(1)
})
