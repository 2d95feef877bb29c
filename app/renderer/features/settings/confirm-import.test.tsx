/*
 * Checks what pressing Enter right after the import dialog opens will answer.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { draw } from '../../../../test/window/kit.tsx'
import { ConfirmImport } from './ConfirmImport.tsx'

// Without sharing, Enter confirms with an empty list; with sharing, it answers undefined.
test.each([
  { sharing: undefined, answered: [] },
  { sharing: { vaultName: 'Team', count: 2 }, answered: undefined },
])('Enter imports a chosen file, but shares nothing: $answered', async ({ sharing, answered }) => {
  const answer = vi.fn()
  await draw(<ConfirmImport kind="confirmImport" extras={[]} sharing={sharing} answer={answer} close={() => {}} />)
  // Waits until a button has the focus, since an earlier Enter would miss it.
  await expect.poll(() => document.activeElement?.tagName).toBe('BUTTON')
  await userEvent.keyboard('{Enter}')
  expect(answer.mock.calls).toEqual([[answered]])
})
