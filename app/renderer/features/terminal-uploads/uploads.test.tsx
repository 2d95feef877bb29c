/*
 * Tests uploads in a browser against a main process that is played by the test. Each test opens a
 * terminal through openTarget, hands it files as a real drop or paste event, and answers with
 * upload events of its own. It then checks what the page shows and which requests were made.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { EventPayload } from '#contract/ipc/messages'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { LONG_TIMEOUT, QUICK, openWorkspace } from '../../../../test/window/workspace.ts'
import { bridge } from '../../bridge.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import { registerTerminalUploads } from './uploads.tsx'

/**
 * Has a type but no name, so the name in the request must be made up from the type.
 */
const small = () => new File(['abc'], '', { type: 'image/png' })

async function openTarget(spec = QUICK) {
  const { main, open } = await openWorkspace({
    'terminal.upload': ({ uploadId }) => ({ uploadId }),
    'terminal.uploadCancel': () => {},
  })
  forThisTest(registerTerminalUploads())
  // Clipboard content is not a local file.
  vi.spyOn(bridge(), 'pathForFile').mockReturnValue('')
  // Files are dispatched on the terminal's own textarea, from where the events bubble.
  const { textarea } = getController(await open(spec))!.raw

  function hand(how: 'drop' | 'paste', files: File[]): void {
    const data = new DataTransfer()
    for (const file of files) data.items.add(file)
    const init = { dataTransfer: data, clipboardData: data, bubbles: true }
    textarea!.dispatchEvent(how === 'drop' ? new DragEvent(how, init) : new ClipboardEvent(how, init))
  }

  /** Sends an event of the newest upload. */
  async function tell(event: Partial<EventPayload<'terminal.upload'>>): Promise<void> {
    // The request goes out only after the files have been read, so its id has to be waited for.
    const { uploadId } = await vi.waitUntil(() => main.asked('terminal.upload').at(-1), LONG_TIMEOUT)
    const progress = { files: 1, bytesDone: 1, totalBytes: 4 }
    // The given fields come last and replace the defaults, even the id.
    main.emit('terminal.upload', { uploadId, sessionId: 's1', status: 'running', ...progress, ...event })
  }
  return { main, hand, tell }
}

test('a pasted image is uploaded alone, and shows its progress', async () => {
  const { main, hand, tell } = await openTarget()
  hand('paste', [small()])
  // Comes while the first upload is still running, so it must be refused.
  hand('drop', [small()])
  await expect.element(page.getByText(/is still running/).first()).toBeVisible()
  await tell({})
  // 1 of 4 bytes makes 25 percent.
  await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '25')
  // An unknown id must change nothing: the strip has to stay until the next event ends it.
  await tell({ uploadId: crypto.randomUUID(), status: 'ok', insert: '/of/another/window ' })
  await tell({ status: 'ok', insert: '/tmp/pasted.png ' })
  await expect.element(page.getByRole('progressbar')).not.toBeInTheDocument()
  // One request in all shows that the refused drop sent nothing. The bytes are the codes of 'abc'.
  expect(main.asked('terminal.upload').map(({ files }) => files)).toEqual([
    [{ name: 'pasted.png', data: Uint8Array.of(97, 98, 99) }],
  ])
})

test('ten files are uploaded only after a confirmation, and can be cancelled', async () => {
  const { main, hand, tell } = await openTarget()
  hand('drop', Array.from({ length: 10 }, small))
  await expect.element(page.getByText('Upload 10 files?')).toBeVisible()
  // Nothing may be sent while the question is open.
  expect(main.asked('terminal.upload')).toEqual([])
  await page.getByRole('button', { name: 'Upload', exact: true }).click()
  await tell({})
  await page.getByRole('main').getByRole('button', { name: 'Cancel' }).click()
  expect(main.asked('terminal.uploadCancel')).toEqual([{ uploadId: main.asked('terminal.upload')[0]!.uploadId }])
  // Cancelling must return the keyboard to the terminal.
  await expect.element(page.getByLabelText('Terminal input')).toHaveFocus()
})

// In the first case the files have arrived but their paths could not be typed; in the second the
// upload itself failed. Both must end in an alert.
test.each([
  [{ status: 'ok', insert: '/tmp/a ', typingProblem: 'line' }, /There is already text at its prompt. \/tmp\/a/],
  [{ status: 'failed', error: { code: 1, kind: 'SFTP_UNAVAILABLE', message: 'refused' } }, /no SFTP.* refused \[/],
] as const)('%j is shown with its reason', async (event, reason) => {
  const { hand, tell } = await openTarget()
  hand('drop', [small()])
  await tell(event)
  await expect.element(page.getByRole('alert').getByText(reason)).toBeVisible()
})

// Three bytes show that telnet is refused whatever the size, and 65 MB is just over the limit for
// pasted content.
test.each([
  ['telnet', 3, /Telnet session cannot/],
  ['ssh', 65 * 2 ** 20, /larger than 64 MB/],
] as const)('a %s session refuses a pasted item of %i bytes', async (protocol, size, reason) => {
  const { main, hand } = await openTarget({ ...QUICK, protocol })
  hand('paste', [new File([new ArrayBuffer(size)], 'item')])
  await expect.element(page.getByText(reason).first()).toBeVisible()
  expect(main.asked('terminal.upload')).toEqual([])
})
