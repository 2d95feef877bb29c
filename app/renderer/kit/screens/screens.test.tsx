/*
 * Drives the sample screens in a real browser by keyboard and mouse, and checks them by role, text
 * and focus as a user meets them. The first group covers the editor and its wizard: when errors
 * appear, where the focus goes and what view-only changes. The second covers the long list: keys,
 * jumps, row menus and the layout by width. Assertions that poll wait for rendering, while plain
 * ones check the state at that moment.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { LOCKED, UNLOCKED } from '../../../../test/window/frame.tsx'
import { button, draw } from '../../../../test/window/kit.tsx'
import { runAction } from '../../commands/actions.ts'
import { ListPage } from '../../gallery/ListPage.tsx'
import { RowsPage } from '../../gallery/RowsPage.tsx'
import { SampleEditor } from '../../gallery/SampleEditor.tsx'
import { applyLockState } from '../../state/lock.ts'
import { Field } from '../forms/Field.tsx'
import { Input } from '../controls/Input.tsx'
import { Wizard } from '../forms/Wizard.tsx'

const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * Reads the texts at once without waiting, so a test that expects an alert to appear has to poll
 * this.
 */
const alerts = () =>
  page
    .getByRole('alert')
    .elements()
    .map(({ textContent }) => textContent)

describe('an editor', () => {
  test('shows an error after an edited field has lost the focus, and all errors after an attempt to save', async () => {
    await draw(<SampleEditor viewOnly={false} onClose={() => {}} />)
    // Nothing is clicked first, so this also relies on the first field having the focus. Address
    // is passed over empty, and 0 is typed into Port.
    await userEvent.keyboard('web{Tab}{Tab}0')
    // Neither the skipped Address nor Port, which still has the focus, may complain yet.
    expect(alerts()).toEqual([])
    await userEvent.keyboard('{Tab}')
    await expect.poll(alerts).toEqual(['Port must be a whole number from 1 to 65535.'])
    await button('Save').click()
    // The first invalid field gets the focus. Address is still empty and Port still has 0, hence
    // two alerts.
    await expect.element(field('Address')).toHaveFocus()
    expect(alerts()).toHaveLength(2)
    // Enter tries to save again. Address is now valid, so the focus moves on to Port.
    await userEvent.keyboard('web1{Enter}')
    await expect.element(field('Port')).toHaveFocus()
  })

  test('can be completed as a wizard with Enter alone', async () => {
    const onClose = vi.fn()
    await draw(<SampleEditor viewOnly={false} onClose={onClose} />)
    await button('Use the wizard').click()
    // Enter on the empty first step must show its error and stay there.
    await userEvent.keyboard('{Enter}')
    await expect.poll(alerts).toEqual(['Enter a name.'])
    await userEvent.keyboard('web{Enter}')
    await expect.element(page.getByText('Step 2 of 3')).toBeVisible()
    expect(alerts()).toEqual([])
    await userEvent.keyboard('web1{Enter}')
    // The text of the summary runs together without spaces. Port was left empty, which is allowed.
    await expect.element(page.getByRole('dialog')).toMatchTextContent('LabelwebAddressweb1PortNot set')
    await userEvent.keyboard('{Enter}')
    expect(onClose).toHaveBeenCalledOnce()
  })

  test('returns from the summary to a step that has become invalid', async () => {
    const onFinish = vi.fn()
    // The error is a parameter, so that a new render can make a step invalid after it was passed.
    const wizard = (error?: string) => (
      <Wizard
        steps={[
          {
            id: 'name',
            title: 'Name',
            fields: ['name'],
            render: (form) => (
              <Field label="Name" htmlFor="name" {...form.field('name', error)}>
                <Input id="name" />
              </Field>
            ),
          },
        ]}
        errors={{ name: error }}
        review={[]}
        finishLabel="Save"
        onFinish={onFinish}
        onSkipToForm={() => {}}
        onCancel={() => {}}
      />
    )
    const { rerender } = await draw(wizard())
    await button('Next').click()
    // The summary is already showing when the error arrives.
    await rerender(wizard('Taken'))
    await button('Save').click()
    await expect.element(field('Name')).toHaveFocus()
    // Both are compared in one go: the error is visible, and nothing was saved.
    expect([alerts(), onFinish.mock.calls]).toEqual([['Taken'], []])
  })

  test('keeps what was typed when its vault becomes view-only, and says why it cannot be saved', async () => {
    const onClose = vi.fn()
    const { rerender } = await draw(<SampleEditor viewOnly={false} onClose={onClose} />)
    await userEvent.keyboard('we')
    await rerender(<SampleEditor viewOnly onClose={onClose} />)
    // The "b" completes "we" in the same field, which shows that the new render kept both the text
    // and the focus.
    await userEvent.keyboard('b{Tab}web1')
    expect(alerts()).toEqual([expect.stringMatching(/only view this vault/)])
    // Enter tries to save and Escape tries to close. Neither may call `onClose`, and the second
    // asks before it discards the input.
    await userEvent.keyboard('{Enter}{Escape}')
    await button('Keep editing').click()
    await expect.element(field('Label')).toHaveValue('web')
    expect(onClose).not.toHaveBeenCalled()
    // Once the vault can be edited again, the kept input is enough to save without typing anything
    // more.
    await rerender(<SampleEditor viewOnly={false} onClose={onClose} />)
    await button('Save').click()
    expect(onClose).toHaveBeenCalledOnce()
  })

  test('for a view-only vault offers only Close', async () => {
    await draw(<SampleEditor viewOnly onClose={() => {}} />)
    await expect.element(page.getByRole('note')).toMatchTextContent('read-only')
    await expect.element(field('Label')).toBeDisabled()
    // Looks at every enabled element in the dialog, so that a forgotten field or button would fail
    // here.
    expect([...document.querySelectorAll('[role=dialog] :enabled')].map(({ textContent }) => textContent)).toEqual([
      'Close',
    ])
  })
})

describe('a list screen of 20,000 rows', () => {
  // Sees only options that are in the document. Selected rows far out of view would be missing
  // from the result.
  const selected = () =>
    page
      .getByRole('option', { selected: true })
      .elements()
      .map(({ id }) => id.replace('sample-entry-host-', ''))
  const drawList = (width = 880) =>
    draw(
      <div style={{ width, height: 500 }}>
        <ListPage />
      </div>,
    )

  // Rows count from 0, so the last is 19999. The first arrow only selects row 0, which is why two
  // lead to row 1. With Shift, the range grows from its anchor: 0, 1, 2. Space takes row 1 out of
  // the range 0 to 1 again. After Escape, an arrow starts at the top, but after Delete it goes on
  // from the gap, from row 1 to 2. A new search starts at its first result, and Alt with an arrow
  // does nothing.
  test.each([
    ['{ArrowDown}{ArrowDown}', ['1']],
    ['{ArrowDown}{Shift>}{ArrowDown}{ArrowDown}{/Shift}', ['0', '1', '2']],
    ['{End}{ArrowDown}{ArrowUp}', ['19998']],
    ['{End}{Home}{Alt>}{ArrowDown}{/Alt}', ['0']],
    ['{Home}{Shift>}{ArrowDown}{/Shift} ', ['0']],
    ['{Home}{Escape}{ArrowDown}', ['0']],
    ['{ArrowDown}{ArrowDown}{Delete}{ArrowDown}', ['2']],
    ['{End}{Delete}{ArrowUp}', ['19998']],
    ['{Home}/-0{ArrowDown}{Control>}a{/Control}', ['0']],
    ['{ArrowDown}{ArrowDown}/1{Tab}{Tab}{ArrowDown}', ['0']],
    ['{Home}{Tab}{ArrowDown}', ['0']],
  ])('takes %s', async (keys, rows) => {
    await drawList()
    await userEvent.keyboard(keys)
    await expect.poll(selected).toEqual(rows)
    // The list must have followed the cursor. For a range, its last row counts, and the ratio
    // leaves room for fractions of a pixel.
    await expect.element(page.getByRole('option', { selected: true }).last()).toBeInViewport({ ratio: 0.99 })
    // Far fewer options than rows, because only those near the visible area are rendered.
    expect(page.getByRole('option').length).toBeLessThan(30)
  })

  test('follows two jumps within one frame', async () => {
    await drawList()
    const list = page.getByRole('listbox').element()
    for (const key of ['End', 'Home']) {
      list.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
      // A timer lets queued microtasks run between the keys without waiting for the next frame.
      await new Promise((resolve) => setTimeout(resolve))
    }
    // The browser reports that it has scrolled with the next frame.
    for (const frame of [requestAnimationFrame, requestAnimationFrame]) await new Promise(frame)
    // Had the jump to the end won, the first rendered option would be a much later row.
    await expect.element(page.getByRole('option').first()).toHaveAttribute('id', 'sample-entry-host-0')
  })

  test('shows rows wherever its scroll bar is dragged to', async () => {
    await drawList()
    const list = page.getByRole('listbox').element()
    // Half of the height is near row 10,000. The lower bound of 9000 leaves room for rows rendered
    // above the visible area.
    list.scrollTop = list.scrollHeight / 2
    await expect
      .poll(() => Number(page.getByRole('option').first().query()?.id.replace('sample-entry-host-', '')))
      .toBeGreaterThan(9000)
  })

  test('opens the row menu with a key; keys inside the menu, or while locked, do not move the cursor', async () => {
    await drawList()
    // Home comes first, because the menu key needs a row with the cursor.
    await userEvent.keyboard('{Home}{Shift>}{F10}{/Shift}')
    await expect.element(page.getByRole('menuitem').last()).toMatchTextContent('Delete')
    await expect.element(page.getByRole('menuitem').first()).toHaveFocus()
    await userEvent.keyboard('{ArrowDown}{Escape}')
    // Registered before locking, so that the shared lock state is reset even if an assertion
    // fails.
    onTestFinished(() => applyLockState(UNLOCKED))
    applyLockState(LOCKED)
    await userEvent.keyboard('{ArrowDown}')
    // Neither the arrow in the menu nor the one while locked has moved the selection from row 0.
    await expect.poll(selected).toEqual(['0'])
    applyLockState(UNLOCKED)
    expect([runAction('terminal.find'), runAction('tab.rename')]).toEqual([true, false])
    await expect.element(page.getByRole('searchbox')).toHaveFocus()
  })

  test('opens a row menu with its button without selecting the row, and with a right click selects it', async () => {
    await drawList()
    await page.getByTitle('More actions').nth(2).click()
    await page.getByRole('menuitem', { name: /^Connect/ }).click()
    await expect.element(page.getByRole('status')).toMatchTextContent('Connect')
    expect(selected()).toEqual([])
    // The focus goes to the list and not back to the button, so that the arrow keys work right
    // away.
    await expect.element(page.getByRole('listbox')).toHaveFocus()

    await page.getByRole('option').nth(1).click({ button: 'right' })
    await page.getByRole('menuitem', { name: /^Open files/ }).click()
    await expect.element(page.getByRole('status').last()).toMatchTextContent('Open files')
    await expect.element(page.getByRole('listbox')).toHaveFocus()
    // The index in `nth` counts from 0 too, so this is the row that was clicked.
    expect(selected()).toEqual(['1'])
  })

  test('with cards instead of options gives the menu button the focus', async () => {
    await draw(<RowsPage />)
    await button('More actions').nth(2).click()
    await page.getByRole('menuitem', { name: /^Connect/ }).click()
    // Without a listbox to return to, the button that opened the menu is where the keyboard goes
    // on.
    await expect.element(button('More actions').nth(2)).toHaveFocus()

    button('More actions').first().element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('menu', { name: 'More actions' })).toBeVisible()
  })

  // 768 is the first width with room for both panes.
  test.each([
    [767, false],
    [768, true],
  ])('%i pixels wide shows list and detail side by side: %s', async (width, isWide) => {
    await drawList(width + 2)
    // Home selects a single row, which Enter needs to open the detail.
    await userEvent.keyboard('{Home}{Enter}')
    await expect.element(page.getByRole('region', { name: 'web-prod-01' })).toBeVisible()
    // The list and the button back to it exclude each other: wide gives 1 and 0, narrow gives 0
    // and 1.
    expect([page.getByRole('listbox').length, button('Back to the list').length]).toEqual(isWide ? [1, 0] : [0, 1])
  })
})
