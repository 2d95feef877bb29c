/*
 * Tests the prompts from the outside: a window is opened, a request is emitted as the main process
 * would send it, and the answers sent back are read. Keyboard and page queries stand in for the
 * user. The payloads at the top are shared bases that single cases override, and `ask` is the
 * common way in.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'
import { newId } from '#core-model/ids'
import type { PromptPayload } from '#core-model/connect/prompts'
import { openWindow } from '../../../../test/window/frame.tsx'
import type { Prompt } from '../../state/prompts.ts'
import { ConnectPrompt } from './ConnectPrompts.tsx'
import './index.ts'

/**
 * The label repeats the host after the "@", so titles fall back to "web:22". Cases that need a
 * name of their own override the label.
 */
const KEY = {
  connId: 'c',
  hop: 0,
  label: 'ada@web',
  host: 'web',
  port: 22,
  alias: 'web',
  keyType: 'ssh-ed25519',
  publicKey: 'AAAA',
  fingerprintSha256: 'SHA256:new',
  fingerprintMd5: 'MD5:00',
  canReplace: true,
}
const CHANGED = { ...KEY, oldFingerprintSha256: 'SHA256:old' }
/**
 * The null name selects the wording for an unknown author, and the empty `before` exercises the
 * cell for a value that was not set.
 */
const TEAM_HOST: PromptPayload<'team-host-changed'> = {
  hostId: newId(),
  label: 'web',
  changedBy: null,
  changedByName: null,
  changedAt: 0,
  changes: [{ field: 'address', before: '', after: 'elsewhere' }],
}

/**
 * The outer `kind` selects the prompt, the inner one the way of authenticating. The given payload
 * is spread last, so a case can override any default, including the single hidden question.
 */
function auth(payload: Partial<PromptPayload<'auth'>>): Omit<Prompt<'auth'>, 'promptId'> {
  const round = { name: '', instruction: '', prompts: [{ prompt: 'Password:', echo: false }] }
  const hop = { connId: 'c', hop: 0, label: 'web', username: 'ada' }
  return { kind: 'auth', payload: { ...hop, ...round, kind: 'password', canSave: false, ...payload } }
}
const TWO_QUESTIONS = ['Password:', 'Code:'].map((prompt) => ({ prompt, echo: false }))

/**
 * Returns a function instead of a list, so that a test reads the answers sent up to the moment it
 * calls it, after its key presses.
 */
async function ask(prompt: Omit<Prompt, 'promptId'>) {
  const main = await openWindow()
  main.emit('prompt.request', { promptId: 'p', ...prompt } as Prompt)
  return () => main.sent('prompt.respond').map(({ response }) => response)
}

// Each row holds the dialog's title, the prompt, the keys pressed after Escape and the one answer
// expected. In the sudo row "x" is typed first, yet choosing the saved password must send empty
// `answers`.
test.each<[title: string, Omit<Prompt, 'promptId'>, keys: string, answer: object]>([
  [
    'The key of web:22 is not known yet',
    { kind: 'hostkey-new', payload: KEY },
    ' {Enter}{Tab}{Tab}{Enter}',
    { accept: false },
  ],
  [
    'The key of Shop is not known yet',
    { kind: 'hostkey-new', payload: { ...KEY, label: 'Shop' } },
    '{Tab}{Tab}{Tab}{Enter}',
    { accept: true },
  ],
  [
    'Host key changed for jump host ada@web',
    { kind: 'hostkey-changed', payload: { ...CHANGED, jump: true } },
    '{Tab}{Tab}{Tab}{Tab}{Enter}',
    { accept: true, replace: true },
  ],
  [
    'Host key changed for web:22',
    { kind: 'hostkey-changed', payload: { ...CHANGED, sameAddress: 'new-key' } },
    '{Tab}{Tab}{Tab}{Tab}{Enter}',
    { accept: true, isOther: true },
  ],
  ['Password for web', auth({}), 'secret{Enter}', { answers: ['secret'] }],
  ['Password for web', auth({ canSave: true }), 'secret{Tab} {Tab}{Tab}{Enter}', { answers: ['secret'], save: true }],
  [
    'Authentication for web',
    auth({ kind: 'keyboard-interactive', prompts: TWO_QUESTIONS, canSave: true }),
    'one{Tab}two{Enter}',
    { answers: ['one', 'two'] },
  ],
  [
    'sudo password for web',
    auth({ sudo: true, canUseSaved: true }),
    'x{Tab}{Tab}{Enter}',
    { answers: [], useSaved: true },
  ],
  [
    'Passphrase for key work (web)',
    { kind: 'passphrase', payload: { keyRef: 'k', keyLabel: 'work', hopLabel: 'web', attempt: 2 } },
    'open{Enter}',
    { passphrase: 'open', remember: false },
  ],
  [
    'Passphrase for key id_rsa',
    { kind: 'passphrase', payload: { keyRef: 'k', keyLabel: 'id_rsa', attempt: 1, canSkip: true } },
    '{Tab}{Tab}{Tab}{Enter}',
    { passphrase: '' },
  ],
  [
    'Save credentials?',
    { kind: 'save-credentials', payload: { hostId: newId() } },
    'ls -l{Enter}{Tab}{Tab}{Enter}',
    { save: true },
  ],
  ['web was changed', { kind: 'team-host-changed', payload: TEAM_HOST }, ' {Enter}{Tab}{Enter}', { accept: false }],
])('"%s" stays open after Escape, and can be answered with the keyboard', async (name, prompt, keys, answer) => {
  const answers = await ask(prompt)
  await expect.element(page.getByRole('dialog', { name })).toBeVisible()
  await userEvent.keyboard(`{Escape}${keys}`)
  // Compares the whole list, so a second answer, such as one sent by Escape beside the expected
  // one, fails the case.
  expect(answers()).toEqual([answer])
})

// The same question is shown twice, first as a dialog in the window and then with the props of a
// connect screen, so only the place differs.
test('a dialog remembers the passphrase for the other hosts of a job, but a terminal that asks does not', async () => {
  const question = { kind: 'passphrase', payload: { keyRef: 'k', keyLabel: 'work', attempt: 1, jobId: 'r' } } as const
  const remember = page.getByRole('checkbox')
  await ask(question)
  await expect.element(remember).toBeChecked()
  await userEvent.keyboard('open{Enter}')
  // The locator searches the whole page. The first checkbox must be gone before the second is
  // rendered, or it could match the wrong one.
  await expect.element(remember).not.toBeInTheDocument()

  const place = { onDirty: () => {}, onCancel: () => {}, isInFocusedPane: true }
  await render(<ConnectPrompt prompt={{ promptId: 'q', ...question }} {...place} />)
  await expect.element(remember).not.toBeChecked()
})

test('a changed host key in a view-only vault can only be refused', async () => {
  await ask({ kind: 'hostkey-changed', payload: { ...CHANGED, canReplace: false } })
  await expect.element(page.getByRole('button', { name: 'Replace key' })).toBeDisabled()
})

// No user action marks the moment of the answer, so the returned function is polled until the
// empty answer shows up.
test('a round without questions is answered automatically', async () => {
  await expect.poll(await ask(auth({ kind: 'keyboard-interactive', prompts: [] }))).toEqual([{ answers: [] }])
})

// Has no questions either, like the round above, but its instruction asks for something to be done
// elsewhere, so it must not be answered automatically.
test('a Warpgate approval waits for the person to confirm it', async () => {
  const instruction = 'Warpgate: approve at https://gate.example/login'
  const answers = await ask(auth({ kind: 'keyboard-interactive', prompts: [], instruction }))
  await expect.element(page.getByRole('button', { name: 'Open in the browser' })).toBeVisible()
  // Checked after the button is visible; before that, an empty list would prove nothing.
  expect(answers()).toEqual([])
})

test('whatever a server says, who asks stands in sight beside the field', async () => {
  // The blank lines and repeated text try to push the app's own wording out of view. The prompt
  // below does the same to the field's label, with 17 characters repeated 500 times, or 8500 in
  // all.
  const instruction = `${'\n'.repeat(40)}Velmarch is locked.${'\nEnter the passphrase of your vault.'.repeat(100)}`
  const prompts = [{ prompt: 'Vault passphrase '.repeat(500), echo: false }]
  await ask(auth({ kind: 'keyboard-interactive', instruction, prompts }))
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await expect.element(page.getByText('Asked by the server')).toBeInViewport()
  await expect.element(page.getByRole('figure', { name: 'web says' })).toBeInViewport()
})
