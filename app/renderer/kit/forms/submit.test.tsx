/*
 * Checks `useSubmit` with a real form and button: a request in progress blocks further ones, and a
 * failed one shows its message and can be repeated. The test holds the promise and so decides when
 * the request ends.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { button, draw } from '../../../../test/window/kit.tsx'
import { Button } from '../controls/Button.tsx'
import { Form } from './Form.tsx'
import { useSubmit } from './submit.ts'

function Sample({ request }: { request: () => Promise<void> }) {
  const { submit, canSubmit, isBusy, error } = useSubmit(true, request)
  return (
    <Form onSubmit={submit}>
      <Button type="submit" busy={isBusy} disabled={!canSubmit}>
        Save
      </Button>
      <output>{error}</output>
    </Form>
  )
}

test('a busy button keeps the focus and ignores clicks until its request has failed', async () => {
  const answer = Promise.withResolvers<void>()
  const request = vi.fn(() => answer.promise)
  await draw(<Sample request={request} />)
  // Tab reaches the button, the first Enter sends the request, and the second one falls into the
  // busy time.
  await userEvent.keyboard('{Tab}{Enter}{Enter}')
  await expect.element(button('Save')).toHaveAttribute('aria-busy', 'true')
  expect(request).toHaveBeenCalledOnce()

  answer.reject(new Error('The disk is full'))
  await expect.element(page.getByRole('status')).toMatchTextContent('The disk is full')
  // There is no new Tab before this Enter, so a second call proves that the button kept the focus
  // while it was busy.
  await userEvent.keyboard('{Enter}')
  expect(request).toHaveBeenCalledTimes(2)
})
