/*
 * Runs `useForm` together with `FormDialog` and `TextField` in a browser, with real keys and
 * clicks. `Edit` is the sample form, and `open` draws it inside an `Owner` that holds whether it
 * is open, so `ownedValue` turns to 'false' once the form has closed. The tests follow a form
 * through its life: the question before discarding, the focus on invalid fields, a failed and a
 * repeated save, the time while a save is pending, and an error that arrives after closing.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Owner, button, draw, ownedValue } from '../../../../test/window/kit.tsx'
import { editedFields, useForm } from './form-state.ts'
import { FormDialog } from './FormDialog.tsx'
import { TextField } from './TextField.tsx'

interface Server {
  name: string
  tags: Set<string>
  proxy: Record<string, number>
  address: string
}
type Save = (edited: Partial<Server>) => Promise<void>

function Edit({ save, onClose }: { save: Save; onClose: () => void }) {
  // The name starts valid and the address invalid, so the untouched form cannot be saved.
  const form = useForm({
    values: { name: 'web', tags: new Set('ab'), proxy: { port: 1, timeout: 2 }, address: '' },
    // A valid field yields false, which counts as no error.
    validate: ({ address, name }) => ({
      name: name === '' && 'Enter a name.',
      address: address === '' && 'Enter an address.',
    }),
    // The dialog closes only after the save has resolved. If it rejects, `onClose` is not reached
    // and the form stays open with the error.
    submit: async (values, initial) => {
      await save(editedFields(values, initial))
      onClose()
    },
  })
  return (
    <FormDialog open onOpenChange={onClose} title="Edit" submitLabel="Save" {...form.dialog}>
      <TextField label="Name" autoFocus hint="Shown in lists" {...form.field('name')} />
      <TextField label="Address" {...form.field('address')} />
      <button type="button" onClick={() => form.change({ tags: new Set('ba'), proxy: { timeout: 2, port: 1 } })}>
        Same again
      </button>
      <button type="button" onClick={() => form.change({ address: '' })}>
        Clear
      </button>
    </FormDialog>
  )
}

const open = (save: Save = () => Promise.resolve()) =>
  draw(<Owner<boolean> initial>{(isOpen, set) => isOpen && <Edit save={save} onClose={() => set(false)} />}</Owner>)
const field = (name: string) => page.getByRole('textbox', { name })

test('a form asks before it discards what was typed, and only then', async () => {
  await open()
  await field('Name').fill('web2')
  await userEvent.keyboard('{Escape}')
  await button('Keep editing').click()
  await field('Name').fill('web')
  // Sets the same tags and proxy entries in another order. They are compared by content and the
  // name is back at 'web', so nothing counts as edited and Escape closes without a question.
  await button('Same again').click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(ownedValue).toBe('false')
})

test('Tab leads from an invalid field to the next one', async () => {
  await open()
  // The name has the focus from `autoFocus`. The keys empty it and leave it, and an error shows
  // only once a field was both edited and left.
  await userEvent.keyboard('{Control>}a{/Control}{Backspace}{Tab}')
  await expect.element(field('Name')).toHaveAccessibleDescription('Enter a name.')
  await expect.element(field('Address')).toHaveFocus()
})

test('the first invalid field gets the focus, and only valid values are sent, with what was edited', async () => {
  // The first save fails and the second succeeds, so that one test covers the error and the retry.
  const save = vi.fn<Save>().mockRejectedValueOnce(new Error('The disk is full')).mockResolvedValue()
  await open(save)
  await field('Name').fill('')
  await button('Save').click()
  await expect.element(field('Name')).toHaveFocus()
  await expect.element(field('Address')).toHaveAccessibleDescription('Enter an address.')
  await field('Name').fill('web')
  // The address is still empty, so Enter moves the focus there instead of saving. The next keys
  // are typed without a click and rely on that.
  await userEvent.keyboard('{Enter}')
  await expect.element(field('Address')).toHaveFocus()
  expect(save).not.toHaveBeenCalled()

  await userEvent.keyboard('10.0.0.1{Enter}')
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.poll(ownedValue).toBe('false')
  // The name was emptied and typed again as 'web', so it does not count as edited. Both calls
  // carry the address alone, which shows that the failed save lost no input.
  expect(save.mock.calls).toEqual([[{ address: '10.0.0.1' }], [{ address: '10.0.0.1' }]])
})

test('a form that is being saved takes no input, which would be lost when it closes, but its texts can be copied', async () => {
  // Stays pending until the test rejects it, which keeps the form busy in between.
  const answer = Promise.withResolvers<void>()
  await open(() => answer.promise)
  await field('Address').fill('10.0.0.1')
  // If these keys took effect after Enter, the address would become 10.0.0.12. The check after the
  // click on Clear expects 10.0.0.1.
  await userEvent.keyboard('{Enter}23{Backspace}')
  await expect.element(field('Address')).toHaveFocus()
  const copied: string[] = []
  // Records the selected text at the moment of copying, so the test need not read the clipboard.
  const note = () => void copied.push(String(getSelection()))
  addEventListener('copy', note)
  onTestFinished(() => removeEventListener('copy', note))
  await userEvent.keyboard('{Control>}ac{/Control}')
  // A double click selects the word, here the whole name.
  await field('Name').dblClick()
  await userEvent.keyboard('{Control>}c{/Control}')
  expect(copied).toEqual(['10.0.0.1', 'web'])
  // This changes the values through `form.change` and not by typing, and must have no effect
  // during the save either.
  await button('Clear').click()
  await expect.element(field('Address')).toHaveValue('10.0.0.1')
  answer.reject(new Error('The disk is full'))
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  // After the failure the form takes input again: 23 is added to the kept 10.0.0.1.
  await field('Address').click()
  await userEvent.keyboard('23')
  await expect.element(field('Address')).toHaveValue('10.0.0.123')
})

test('an error after the form has gone shows as a toast', async () => {
  const answer = Promise.withResolvers<void>()
  await open(() => answer.promise)
  await field('Address').fill('10.0.0.1')
  // Escape comes while the save is pending. The typed address makes the form dirty, so it asks
  // before it closes.
  await userEvent.keyboard('{Enter}{Escape}')
  await button('Discard').click()
  await expect.poll(ownedValue).toBe('false')
  // The form is gone by now and cannot show the error itself.
  answer.reject(new Error('The disk is full'))
  await expect.element(page.getByText('The disk is full')).toBeVisible()
})
