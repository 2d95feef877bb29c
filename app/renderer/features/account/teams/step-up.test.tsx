/*
 * Checks how useStepUp treats two changes refused at the same time: one confirmation repeats both,
 * and cancelling fails both with their original error. A small component starts the changes and
 * prints their outcomes, while the fake account.stepUp decides when the person counts as
 * confirmed. Its success is held back until the test calls answer, which leaves time to try
 * cancelling.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { field } from '../../../../../test/window/records.ts'
import { openTeamPart } from '../../../../../test/window/team.tsx'
import { useStepUp } from './step-up.tsx'

/** Makes two changes at once. The server refuses each until the person has confirmed their identity. */
async function openTwoChanges() {
  // Only changes that got through are noted in made, so a change that was repeated twice or lost
  // would show.
  const server = { isConfirmed: false, made: [] as string[] }
  async function change(name: string) {
    if (!server.isConfirmed) throw internalError('STEP_UP_REQUIRED', 'who are you?')
    server.made.push(name)
    return `made ${name}`
  }
  function Changes() {
    const { run, dialog } = useStepUp()
    const [outcomes, setOutcomes] = useState<string[]>([])
    const note = (outcome: string) => setOutcomes((before) => [...before, outcome])
    // Success and failure both end up as text on the page, where the tests can read them.
    const start = (name: string) => run(() => change(name)).then(note, (error: Error) => note(error.message))
    return (
      <>
        <button onClick={() => ['one', 'two'].forEach((name) => void start(name))}>Change</button>
        <p>{outcomes.join(', ')}</p>
        {dialog}
      </>
    )
  }
  let answer = () => {}
  const main = await openTeamPart(() => <Changes />, {
    'account.stepUp': async ({ ...proof }) => {
      if (!('password' in proof) || proof.password !== 'right') throw internalError('INVALID_CREDENTIALS')
      await new Promise<void>((resolve) => (answer = resolve))
      server.isConfirmed = true
      return { until: 1 }
    },
  })
  await page.getByRole('button', { name: 'Change' }).click()
  // Wrapped in a function because the handler replaces the variable later; returning its present
  // value would hand out the empty function.
  return { server, main, answer: () => answer() }
}

const says = (text: string) => expect.element(page.getByText(text)).toBeVisible()

test('one confirmation covers all pending changes, and cannot be cancelled once it was sent', async () => {
  const { server, main, answer } = await openTwoChanges()
  await field('Password').fill('wrong')
  await userEvent.keyboard('{Enter}')
  await says('The password is not correct.')
  await field('Password').fill('right')
  await userEvent.keyboard('{Enter}')
  // The wrong password was the first request, so the second means that the right one has been
  // sent.
  await expect.poll(() => main.asked('account.stepUp').length).toBe(2)
  // Neither the button nor Escape may close the dialog now, since the changes could already be on
  // their way.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await userEvent.keyboard('{Escape}')
  answer()
  await says('made one, made two')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(server.made).toEqual(['one', 'two'])
})

test('cancelling refuses all pending changes', async () => {
  const { server } = await openTwoChanges()
  await expect.element(field('Password')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Each change fails with the server's first refusal, hence the same text twice.
  await says('who are you?, who are you?')
  expect(server.made).toEqual([])
})
