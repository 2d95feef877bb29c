/*
 * Checks in a real browser how dialogs, confirmations, field help, menus and tooltips share the
 * focus, the keys and the screen. Many of the dialog tests draw `Sample` through `open`, which
 * returns once the Port field has the focus, so that keys sent next land there. `Owner` keeps the
 * state that a layer changes, and `ownedValue` reads it back as text. Some tests switch on
 * listeners or stores that outlive a drawing, such as `followKeys` or `useScreenReader`, and hand
 * the undoing to `onTestFinished`, because what they leave in module state would change the tests
 * after them.
 */
import { type FormEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { Owner, button, draw, ownedValue } from '../../../../test/window/kit.tsx'
import { useInertBehind } from '../../frame/inert.ts'
import { MENU } from '../../gallery/samples.ts'
import { Button } from '../controls/Button.tsx'
import { ConfirmDialog } from './ConfirmDialog.tsx'
import { ContextMenu } from './ContextMenu.tsx'
import { Dialog, type DialogProps, useRequestClose } from './Dialog.tsx'
import { Field } from '../forms/Field.tsx'
import { Form } from '../forms/Form.tsx'
import { FormDialog } from '../forms/FormDialog.tsx'
import { toggleFocusedHelp } from '../help/help-scope.ts'
import { InfoTip } from '../help/InfoTip.tsx'
import { applyLanguageChoice, i18n } from '../../i18n/i18n.ts'
import { Input } from '../controls/Input.tsx'
import { holdKeys, keepHeldKeys } from './hold-keys.ts'
import { followKeys, noteChoice } from './keyboard.ts'
import { keepLostFocus } from './lost-focus.ts'
import { type MenuEntry, orderMenuEntries } from './menu-entries.ts'
import { Menu } from './Menu.tsx'
import { Popover } from './Popover.tsx'
import { SearchField } from '../controls/SearchField.tsx'
import { Select } from '../controls/Select.tsx'
import { useScreenReader } from '../../state/screen-reader.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { sayNextFocus } from './spoken-focus.ts'
import { toast } from './toast.ts'
import { Tooltip } from './Tooltip.tsx'

/**
 * The name has to match exactly because a help tip is a dialog too, named "About Port", and may be
 * open together with the dialog that contains its field.
 */
const dialog = (name = 'Edit') => page.getByRole('dialog', { name, exact: true })
/**
 * The point lies 5 px from the left edge, outside the dialog boxes that are measured below, of
 * which the widest starts at 16. The click is forced because the overlay, and not the root
 * element, is what lies at that point.
 */
const clickOverlay = () =>
  page.elementLocator(document.documentElement).click({ position: { x: 5, y: 300 }, force: true })

/**
 * Further props come after the defaults, so a test can replace the title or the way of closing.
 * The Minimise button stands outside the dialog and is marked as part of the window, for the test
 * that such buttons close nothing.
 */
function Sample({ children, ...props }: Partial<DialogProps>) {
  return (
    <Owner initial={false}>
      {(open, setOpen) => (
        <>
          <button data-window-chrome>Minimise</button>
          <Button onClick={() => setOpen(true)}>Open</Button>
          <Dialog title="Edit" open={open} onOpenChange={setOpen} {...props}>
            <Field label="Port" htmlFor="port" help="host.port">
              <Input id="port" autoFocus />
            </Field>
            {children}
          </Dialog>
        </>
      )}
    </Owner>
  )
}

/**
 * Opening by a click on Open, instead of drawing the dialog open, gives it an opener to which the
 * focus can return. Waiting for the textbox matters: keys that are sent earlier would still reach
 * the button.
 */
async function open(props: Partial<DialogProps> = {}) {
  await draw(<Sample {...props} />)
  await button('Open').click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
}

describe('a dialog', () => {
  test.each([
    ['Escape', () => userEvent.keyboard('{Escape}')],
    ['a click outside', clickOverlay],
  ])('closes on %s and restores the focus', async (_, dismiss) => {
    await open()
    // With a toast on the screen, Escape and the click still have to reach the dialog.
    toast({ title: 'A toast takes no key' })
    await dismiss()
    await expect.element(button('Open')).toHaveFocus()
    await expect.element(dialog()).not.toBeInTheDocument()
  })

  test('gives the focus back before the next key, which may already wait', async () => {
    await open({ footer: <Cancel then={() => {}} /> })
    const cancel = button('Cancel').element() as HTMLElement
    const { promise, resolve } = Promise.withResolvers<string | null>()
    // The observer runs as a microtask after the DOM change that removes Cancel, before any timer
    // or further key. It reads the focus at that moment, and a promise keeps its first value, so a
    // focus that was given back later would not make the test pass.
    new MutationObserver(() => cancel.isConnected || resolve(document.activeElement!.textContent)).observe(
      document.body,
      { childList: true, subtree: true },
    )
    // A direct click runs in the page at once, without the waiting that a click through a locator
    // brings.
    cancel.click()
    expect(await promise).toBe('Open')
  })

  // The keys are pressed while there is no dialog, and are replayed into it afterwards. In Name,
  // "wie" loses two letters and gains "eb", which makes "web". Tab goes on to Address, where
  // Backspace finds nothing to erase, then "10.0" is typed and Enter submits the form once.
  test('gets what was typed while it was loading, in the fields that it was meant for', async () => {
    const fields = ['Name', 'Address'].map((label) => <Input key={label} aria-label={label} data-takes-keys="" />)
    const { rerender } = await draw(<Button>Open</Button>)
    onTestFinished(keepHeldKeys())
    const typeHeldKeys = holdKeys()
    await userEvent.keyboard('wie{Backspace>2/}eb{Tab}{Backspace}10.0{Enter}')
    const save = vi.fn((event: FormEvent) => event.preventDefault())
    await rerender(
      <Dialog open title="Edit" onOpenChange={() => {}}>
        <form onSubmit={save}>{fields}</form>
      </Dialog>,
    )
    await typeHeldKeys()
    expect(save).toHaveBeenCalledOnce()
    await expect.element(page.getByLabelText('Name')).toHaveValue('web')
    await expect.element(page.getByLabelText('Address')).toHaveValue('10.0')
  })

  test('gets a composed character whole, and no line that has lost half of one', async () => {
    await draw(['Before', 'After'].map((label) => <Input key={label} aria-label={label} />))
    // `noteChoice` runs at the end as well, because the typed line and the lost one are module
    // state in keyboard.ts. Left as they are, they could swallow the first keys of the next test.
    onTestFinished(stopAll(keepHeldKeys(), followKeys(), noteChoice))
    const [before, after] = ['Before', 'After'].map((label) => page.getByLabelText(label))
    const focus = (field: Locator) => (field.element() as HTMLElement).focus()
    // Events made by a script insert no text by themselves. A character that appears in a field
    // after them was put there by the code that holds the keys.
    const compose = (type: string, data = '') =>
      document.activeElement!.dispatchEvent(new CompositionEvent(type, { data, bubbles: true }))
    focus(before!)
    const typeHeldKeys = holdKeys()
    compose('compositionstart')
    // The release is requested while the composition is still open. Its "é", which comes later,
    // and the "a" typed after it must both arrive in After, in this order.
    const isTyped = typeHeldKeys(() => focus(after!))
    compose('compositionend', 'é')
    await userEvent.keyboard('a')
    await isTyped
    await expect.element(after!).toHaveValue('éa')

    focus(before!)
    // Here the release is requested between the keydown of "b" and its keypress. The focus has
    // already moved to After when the text comes, and the "b" must still be appended to "éa".
    // Shift, which has no text, is pressed in between and must not cost the "b".
    const typeLast = holdKeys()
    const press = (type: string) =>
      document.activeElement!.dispatchEvent(new KeyboardEvent(type, { key: 'b', bubbles: true }))
    press('keydown')
    const isLastTyped = typeLast(() => focus(after!))
    await expect.element(after!).toHaveFocus()
    await userEvent.keyboard('{Shift}')
    // On a busy machine, the text of a key comes later than the key.
    press('keypress')
    await isLastTyped
    await expect.element(after!).toHaveValue('éab')

    // One that was cancelled takes nothing with it.
    compose('compositionstart')
    // An end without data is how a composition is cancelled. What is typed next works as usual:
    // "b" is erased again and "a" stays.
    compose('compositionend')
    await holdKeys()(() => focus(before!))
    await userEvent.keyboard('b{Backspace}a')
    await expect.element(before!).toHaveValue('a')
    await userEvent.clear(before!)
    focus(after!)

    // Both ways leave a character half finished in After: an open composition, and a dead key that
    // waits for its letter. The focus then moves without the callback of the release. Since the
    // line has lost its beginning, neither the held "b" nor the later "c" and Enter may have an
    // effect, and Before stays empty.
    for (const begin of [
      () => compose('compositionstart'),
      () => document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Dead', bubbles: true })),
    ]) {
      const typeRest = holdKeys()
      begin()
      focus(before!)
      await userEvent.keyboard('b')
      await typeRest()
      await userEvent.keyboard('c{Enter}')
      await expect.element(before!).toHaveValue('')
      // Enter ends a lost line, but what follows it within `PAUSE_MS` is still dropped, see
      // `isLost`. This clears that state, so that the second way starts like the first.
      noteChoice()
      focus(after!)
    }
  })

  test('that must be answered stays open, and keeps the focus', async () => {
    await open({ dismissible: false, footer: <Button>Accept</Button> })
    // Three Tabs are more than the way from Port to the last control, so the focus has to go round
    // inside the dialog to end on Accept.
    await userEvent.keyboard('{Escape}{Tab}{Tab}{Tab}')
    await expect.element(button('Accept')).toHaveFocus()
    await clickOverlay()
    expect(ownedValue()).toBe('true')
  })

  // Each of these clicks lands outside the dialog's own content or on a layer above it, and could
  // be mistaken for a click that dismisses it. The first Escape is used up by clearing "abc" in
  // the search field. The second finds the field empty and closes the dialog.
  test('stays open for window buttons, toasts, help tips, and an Escape that clears a search', async () => {
    const onSelect = vi.fn()
    await open({ children: <Search /> })
    await page.getByText('Minimise').click()
    toast({ title: 'Deleted', action: { label: 'Undo', onSelect } })
    await button('Undo').click()
    await button('About Port').click()
    await dialog('About Port').click()
    await button('About Port').click()
    await page.getByRole('searchbox').click()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('searchbox')).toHaveValue('')
    expect([ownedValue(), onSelect.mock.calls.length]).toEqual(['true', 1])
    await userEvent.keyboard('{Escape}')
    await expect.poll(ownedValue).toBe('false')
  })

  // Escape is tried twice: first it raises the question, with the focus on Keep editing, then it
  // answers the question by going back to the field. Cancel takes the other way in, through
  // `requestClose(then)`, where the follow-up has to wait for the answer and is dropped when the
  // person keeps editing.
  test('with unsaved input asks before it closes, and runs the next action only after Discard', async () => {
    const followUp = vi.fn()
    await open({ dirty: true, footer: <Cancel then={followUp} /> })
    await userEvent.keyboard('22{Escape}')
    await expect.element(button('Keep editing')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    await button('Cancel').click()
    await button('Keep editing').click()
    await expect.element(page.getByRole('textbox')).toHaveValue('22')
    expect(followUp).not.toHaveBeenCalled()

    await button('Cancel').click()
    await button('Discard').click()
    await expect.element(button('Open')).toHaveFocus()
    expect(followUp).toHaveBeenCalledOnce()
  })

  test('is below the lock screen, like toasts, and nothing done there closes it', async () => {
    await draw(<Sample />)
    await button('Open').click()
    toast({ title: 'web-prod-01', action: { label: 'Undo', onSelect() {} } })
    const lock = await draw(<Lock />)
    await page.getByLabelText('PIN').click()
    // The Escape stands between the digits on purpose. "1234" shows that no digit went to the
    // dialog beneath, and the dialog that is still visible after the unlocking shows that Escape
    // did not reach it either.
    await userEvent.keyboard('12{Escape}34')
    await expect.element(page.getByLabelText('PIN')).toHaveValue('1234')
    // Without a z-index the computed style is "auto", which becomes NaN and fails the comparison.
    // Each layer therefore needs a number of its own.
    const layer = (selector: string) => Number(getComputedStyle(document.querySelector(selector)!).zIndex)
    for (const below of ['[aria-live]:has([data-toast])', ':has(> [role=dialog])'])
      expect(layer(below)).toBeLessThan(layer('[data-lock-root]'))
    await lock.unmount()
    await expect.element(dialog()).toBeVisible()
  })

  // The boxes belong to a window of 900 by 600 with a title bar of 40. A full dialog keeps 16 from
  // each edge below the bar: 40 + 16 = 56 at the top, 600 - 16 = 584 at the bottom. One at the
  // side touches the bar and the edges. The content of 2000 px is cut to the same 56 to 584, and
  // its width of 512 is centred: (900 - 512) / 2 = 194.
  test.each([
    [{ size: 'full' }, { left: 16, top: 56, right: 884, bottom: 584 }],
    [{ placement: 'side' }, { left: 388, top: 40, right: 900, bottom: 600 }],
    [{ children: <p style={{ minHeight: 2000 }} /> }, { left: 194, top: 56, right: 706, bottom: 584 }],
  ] as const)('keeps below the title bar and inside the window (%#)', async (props, box) => {
    await open(props)
    expect(dialog().element().getBoundingClientRect().toJSON()).toMatchObject(box)
  })

  // Copy is a button in the content of the question, and must not get the focus in place of
  // Cancel. Only a field would, as a later test shows.
  test('that asks for a confirmation above another dialog focuses Cancel first too', async () => {
    await draw(
      <Dialog open title="Edit" onOpenChange={() => {}}>
        <Owner initial={false}>
          {(asks, setAsks) => (
            <>
              <Button onClick={() => setAsks(true)}>Remove</Button>
              <ConfirmDialog open={asks} title="Sure" onConfirm={() => {}} onCancel={() => {}}>
                <Button>Copy</Button>
              </ConfirmDialog>
            </>
          )}
        </Owner>
      </Dialog>,
    )
    await button('Remove').click()
    await expect.element(button('Cancel')).toHaveFocus()
  })

  test('scrolls as a whole in a low window, where there is no room between its title and its buttons', async () => {
    await draw(
      <Dialog
        open
        title="Edit"
        description={'Long. '.repeat(50)}
        footer={<Button>Save</Button>}
        onOpenChange={() => {}}
      >
        {['Name', 'User', 'Place'].map((name) => (
          <Field key={name} label={name} htmlFor={name}>
            <Input id={name} />
          </Field>
        ))}
      </Dialog>,
    )
    onTestFinished(() => page.viewport(innerWidth, innerHeight))
    await page.viewport(640, 400)
    // Collects whatever has more content than height, the dialog included. Inline elements report
    // a height of 0 and are left out, and one pixel is allowed for rounding. If the middle part
    // scrolled by itself, it would be listed here too.
    const scrollers = [...dialog().element().querySelectorAll('*'), dialog().element()].filter(
      ({ scrollHeight, clientHeight }) => clientHeight > 0 && scrollHeight > clientHeight + 1,
    )
    expect(scrollers).toEqual([dialog().element()])
  })

  // Clear sets the state to false by its own click. In the first case that takes the button out of
  // the paragraph, in the second it stays and becomes disabled. Either way the browser would lose
  // the focused control.
  test.each(['removed', 'disabled'])('keeps the focus in its place when the focused control is %s', async (how) => {
    onTestFinished(keepLostFocus())
    await open({
      children: (
        <Owner<boolean> initial>
          {(isSet, set) => (
            <p>
              <Button>Record</Button>
              {(isSet || how === 'disabled') && (
                <Button disabled={!isSet} onClick={() => set(false)}>
                  Clear
                </Button>
              )}
            </p>
          )}
        </Owner>
      ),
      footer: <Button>Save</Button>,
    })
    // From Port, the first Tab reaches Record and the second Clear, which Enter presses.
    await userEvent.keyboard('{Tab}{Tab}{Enter}')
    await expect.poll(() => document.activeElement?.tagName).toBe('P')
    // The focus is now on the paragraph that held the button. Enter must press nothing there, and
    // Tab goes on to the first control within it, instead of starting again at the top of the
    // dialog.
    await userEvent.keyboard('{Enter}{Tab}')
    await expect.element(button('Record')).toHaveFocus()
    ;(dialog().element() as HTMLElement).focus()
    // From the dialog itself, going backwards has to wrap round to its last control.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
    await expect.element(button('Save')).toHaveFocus()
  })

  // The click on Next removes the very button that has the focus, and the new input takes it while
  // it is drawn. The status then has to name the dialog and the control, "New rule, Port".
  test('tells a screen reader where the focus is once its element was removed', async () => {
    useScreenReader.setState(true)
    onTestFinished(() => useScreenReader.setState(false))
    onTestFinished(sayNextFocus())
    await open({
      title: 'New rule',
      children: (
        <Owner<boolean> initial>
          {(isFirst, set) =>
            isFirst ? <Button onClick={() => set(false)}>Next</Button> : <input aria-label="Port" autoFocus />
          }
        </Owner>
      ),
    })
    await button('Next').click()
    await expect.element(page.getByText('New rule, Port')).toHaveAttribute('role', 'status')
  })

  test('leaves the focus on the window itself, for a screen reader, until something else takes it', async () => {
    useScreenReader.setState(true)
    onTestFinished(() => useScreenReader.setState(false))
    onTestFinished(sayNextFocus())
    const { rerender } = await draw(<input autoFocus />)
    await rerender(<p>Loading</p>)
    // When a focused element is removed, the body becomes the active element but does not match
    // `:focus`. Matching it means that the body was really given the focus.
    await expect.poll(() => document.body.matches(':focus')).toBe(true)
  })

  test('tells a screen reader that comes back to the window of the application first, then of the control', async () => {
    useScreenReader.setState(true)
    onTestFinished(() => useScreenReader.setState(false))
    onTestFinished(sayNextFocus())
    await draw(<Button autoFocus>Choose file</Button>)
    const focused = button('Choose file').element()
    const heard = () => focused.ariaActiveDescendantElement
    // Drawing the button has already moved the focus once. Waiting for null makes sure that what
    // is read after the next event comes from that event.
    await expect.poll(heard).toBe(null)
    dispatchEvent(new FocusEvent('focus'))
    // The button points to the body for a moment, so the application is read first, while the real
    // focus stays on the button and its keys keep working. Once the reference is gone, the control
    // is read.
    expect(heard()).toBe(document.body)
    expect(document.activeElement).toBe(focused)
    await expect.poll(heard).toBe(null)
  })

  // The state goes from "run" to "question" to "result". Run stays open throughout, but Start,
  // which opened Key, is gone as soon as Key is shown. When Key closes there is no opener to
  // return to, so the focus goes to the dialog Run itself.
  test('whose opener is gone gives the keyboard to the dialog beneath it', async () => {
    await draw(
      <Owner initial="">
        {(shown, show) => (
          <>
            <Button onClick={() => show('run')}>Open</Button>
            <Dialog open={shown !== ''} title="Run" onOpenChange={() => {}}>
              {shown === 'run' && <Button onClick={() => show('question')}>Start</Button>}
              <Button>Stop</Button>
            </Dialog>
            <Dialog open={shown === 'question'} title="Key" onOpenChange={() => {}}>
              <Button onClick={() => show('result')}>Trust</Button>
            </Dialog>
          </>
        )}
      </Owner>,
    )
    for (const name of ['Open', 'Start', 'Trust']) await button(name).click()
    await expect.element(dialog('Run')).toHaveFocus()
  })

  // The counterpart to focusing Cancel: a question that has a field expects typing, so the field
  // wins even over a button that comes before it.
  test('that asks for a confirmation focuses its first field, whatever stands above it', async () => {
    await draw(
      <ConfirmDialog open title="Edit" onConfirm={() => {}} onCancel={() => {}}>
        <Button>Explain</Button>
        <Field label="Word" htmlFor="word">
          <Input id="word" />
        </Field>
      </ConfirmDialog>,
    )
    await expect.element(page.getByRole('textbox')).toHaveFocus()
  })

  test('that asks for a confirmation focuses Cancel first, and Escape cancels', async () => {
    const [onConfirm, onCancel] = [vi.fn(), vi.fn()]
    await draw(<ConfirmDialog open title="Edit" description="For good" onConfirm={onConfirm} onCancel={onCancel} />)
    await expect.element(dialog()).toHaveAccessibleDescription('For good')
    await expect.element(button('Cancel')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    expect([onConfirm.mock.calls, onCancel.mock.calls.length]).toEqual([[], 1])
  })

  test('that asks is not answered by somebody who types on, and has not seen it yet', async () => {
    onTestFinished(stopAll(followKeys(), noteChoice))
    const [onConfirm, onCancel] = [vi.fn(), vi.fn()]
    await draw(<ConfirmDialog open title="Paste?" onConfirm={onConfirm} onCancel={onCancel} />)
    await expect.element(button('Cancel')).toHaveFocus()
    // The focus is on Cancel, where a space or Enter would press it. `followKeys` drops each
    // space, Tab and Enter here because the last key it noted is a character typed without a
    // pause: the first space after "d", Tab after "w", Enter after "s". Dropped keys are not
    // noted, so the space after the Tab still counts as following "w".
    await userEvent.keyboard('cd /srv/w{Tab} && ls{Enter}')
    expect([onConfirm.mock.calls, onCancel.mock.calls]).toEqual([[], []])
    // Forgets the typed line, as a click would. Tab then moves from Cancel to Confirm, and Enter
    // is a real answer.
    noteChoice()
    await userEvent.keyboard('{Tab}{Enter}')
    expect(onConfirm).toHaveBeenCalledOnce()
  })

  // React passes events on along its own tree, even out of a portal, so the submit of the inner
  // form would reach `onOuterSubmit` unless it is stopped. With two fields, the browser submits on
  // Enter only by way of a submit button.
  test('with a form is submitted by Enter unless it is busy, without submitting a surrounding form', async () => {
    const [onSubmit, onOuterSubmit] = [vi.fn(), vi.fn()]
    const form = (busy: boolean) => (
      <Form onSubmit={onOuterSubmit}>
        <FormDialog open onOpenChange={() => {}} title="Edit" submitLabel="Save" busy={busy} onSubmit={onSubmit}>
          <Input />
          <Input />
        </FormDialog>
      </Form>
    )
    const { rerender } = await draw(form(true))
    await userEvent.keyboard('{Enter}')
    await rerender(form(false))
    await userEvent.keyboard('{Enter}')
    expect([onSubmit.mock.calls.length, onOuterSubmit.mock.calls.length]).toEqual([1, 0])
  })
})

describe('field help', () => {
  const tip = dialog('About Port')

  test('is opened and read aloud by F1 without moving the focus, and Escape closes only the tip', async () => {
    await open()
    await expect.element(dialog()).toMatchTextContent('F1 or Ctrl+/ explains the focused field')
    await expect.element(page.getByRole('textbox')).toHaveAttribute('aria-keyshortcuts', 'F1')
    // Were Shift+F1 to toggle the tip as well, the second F1 would close it again. The visible tip
    // shows that only plain F1 counts.
    await userEvent.keyboard('{Shift>}{F1}{/Shift}{F1}')
    await expect.element(tip).toBeVisible()
    await expect.element(dialog().getByRole('status')).toMatchTextContent(/listens on.* Default: 22\. Example: 2222$/)
    // Both digits arrive in the field around the Escape, so the focus has stayed there while the
    // tip was open, and the dialog has stayed too.
    await userEvent.keyboard('7{Escape}8')
    await expect.element(tip).not.toBeInTheDocument()
    await expect.element(page.getByRole('textbox')).toHaveValue('78')
    expect(toggleFocusedHelp()).toBe(true)
    await expect.element(tip).toBeVisible()
  })

  test('opens while the mouse rests on it and closes afterwards, unless a click has pinned it', async () => {
    await open()
    await button('About Port').hover()
    await expect.element(tip).toBeVisible()
    await page.getByText('Minimise').hover()
    await expect.element(tip).not.toBeInTheDocument()

    await button('About Port').hover()
    await expect.element(tip).toBeVisible()
    // The click pins the tip that hovering had opened, instead of closing it, and leaves the focus
    // in the field.
    await button('About Port').click()
    await page.getByText('Minimise').hover()
    await expect.element(dialog().getByRole('status')).toMatchTextContent('listens')
    await expect.element(page.getByRole('textbox')).toHaveFocus()
  })

  // The German text has a summary and a default, but no example. The pattern expects "Example", in
  // English, right after the summary, which leaves no place for "Leer.": English has no default
  // here. The braces have to survive because they are part of the help text, although i18next
  // would take them for variables.
  test('is translated part by part, shows only the parts that English has, and interpolates nothing', async () => {
    const script = { summary: 'Fragt nach {{name}} und {{$HOST}}.', default: 'Leer.' }
    i18n.addResourceBundle('de', 'fieldHelp', { snippet: { script } })
    onTestFinished(() => applyLanguageChoice('en'))
    await i18n.changeLanguage('de')
    await draw(<InfoTip help="snippet.script" label="Skript" />)
    await button('About Skript').click()
    await expect
      .element(dialog('About Skript'))
      .toMatchTextContent(/^A value .*Fragt nach {{name}} und {{\$HOST}}\.Exampletail -n {{lines:100}} /)
  })

  test('indicates that there is more text below', async () => {
    await draw(
      <Field label="Agent" htmlFor="agent" help="host.agentForwarding">
        <Input id="agent" />
      </Field>,
    )
    await page.viewport(900, 130)
    await userEvent.keyboard('{Tab}{F1}')
    await expect.element(page.getByText('More below', { exact: false })).toBeVisible()
    // The browser limits 1000 to the furthest position there is, so this means the end of the
    // text.
    page.getByRole('dialog').element().firstElementChild!.scrollTop = 1000
    await expect.element(page.getByText('More below', { exact: false })).not.toBeInTheDocument()
  })
})

describe('a menu', () => {
  test('keeps its last entries in reach, however long it is', async () => {
    const entry = (label: string): MenuEntry => ({ id: label, label, onSelect: () => {} })
    const entries = Array.from({ length: 60 }, (_, at) => entry(`Entry ${at}`))
    const items: MenuEntry[] = [...entries, { id: 'end', type: 'separator' }, entry('Delete')]
    await draw(<Menu trigger={<Button>Actions</Button>} items={items} />)
    await button('Actions').click()
    await expect.element(page.getByRole('menuitem', { name: 'Delete' })).toBeInViewport()
    // The first ArrowUp goes to Delete, the last entry. The second skips the separator and reaches
    // Entry 59, the last of sixty that are counted from 0.
    await userEvent.keyboard('{ArrowUp}{ArrowUp}')
    await expect.element(page.getByRole('menuitem', { name: 'Entry 59' })).toBeInViewport()
  })

  test('can be used with the keyboard, skips disabled entries and opens submenus', async () => {
    await draw(<Menu trigger={<Button>Actions</Button>} items={MENU} />)
    await userEvent.keyboard('{Tab}')
    // Each row is a key and the element that must have the focus after it, so the rows depend on
    // their order. "m" jumps to an entry by its first letter, ArrowRight enters its submenu, and
    // the last Enter chooses Personal and returns to the button.
    for (const [key, role, name] of [
      ['Enter', 'menuitem', /^Connect/],
      ['ArrowDown', 'menuitem', /^Open files/],
      ['ArrowDown', 'menuitemcheckbox', /^Starred/],
      ['m', 'menuitem', /^Move to/],
      ['ArrowRight', 'menuitem', /^Personal/],
      ['Enter', 'button', /^Actions/],
    ] as const) {
      await userEvent.keyboard(`{${key}}`)
      await expect.element(page.getByRole(role, { name })).toHaveFocus()
    }
    await expect.element(page.getByRole('status')).toMatchTextContent('Personal')
  })

  test('lets an entry move the focus, and gets it back after a dialog', async () => {
    const focusField = () => page.getByRole('textbox').element().focus()
    // `returnFocus` gives an input that is not in the document and cannot take the focus. After
    // Edit and its dialog, the focus therefore has to fall back to the Actions button. Rename
    // moves the focus itself, and the closing menu must not take it back.
    await draw(
      <Owner initial={false}>
        {(isOpen, setOpen) => (
          <>
            <Menu
              trigger={<Button>Actions</Button>}
              returnFocus={() => document.createElement('input')}
              items={[
                { id: 'rename', label: 'Rename', onSelect: focusField },
                { id: 'edit', label: 'Edit', onSelect: () => setOpen(true) },
              ]}
            />
            <Input />
            <Dialog title="Edit" open={isOpen} onOpenChange={setOpen} />
          </>
        )}
      </Owner>,
    )
    await button('Actions').click()
    await page.getByRole('menuitem', { name: 'Rename' }).click()
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    await button('Actions').click()
    await page.getByRole('menuitem', { name: 'Edit' }).click()
    await expect.element(dialog()).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(button('Actions')).toHaveFocus()
  })

  test('opened with a key returns to its button when dismissed, and to the place of work after any choice', async () => {
    // Without these listeners, `usesKeyboard` would not know that the latest input was a key.
    onTestFinished(followKeys())
    const field = () => page.getByRole('textbox')
    const wrap = { id: 'wrap', label: 'Wrap', checked: true, onSelect() {} }
    const find = {
      id: 'find',
      label: 'Find',
      checked: false,

      onSelect: () => button('Next').element().focus(),
    }
    await draw(
      <>
        <Menu
          trigger={<Button>View</Button>}
          returnFocus={() => field().element() as HTMLElement}
          items={[wrap, find]}
        />
        <Input />
        <Button>Next</Button>
      </>,
    )
    const item = (name: string) => page.getByRole('menuitemcheckbox', { name })
    // Escape chooses nothing and returns to View. Wrap is a choice, which leads to the field that
    // `returnFocus` names. Find is a choice too, but has already moved the focus to Next, and that
    // wins.
    for (const [name, key, place] of [
      ['Wrap', '{Escape}', button('View')],
      ['Wrap', '{Enter}', field()],
      ['Find', '{Enter}', button('Next')],
    ] as const) {
      button('View').element().focus()
      await userEvent.keyboard('{Enter}')
      await expect.element(item('Wrap')).toHaveFocus()
      // An arrow key moves the focus only after the next one may have come.
      item(name).element().focus()
      await userEvent.keyboard(key)
      await expect.element(place).toHaveFocus()
    }
  })

  test('of a right click restores the focus after a dialog that it opened', async () => {
    await draw(
      <Owner initial={false}>
        {(isOpen, setOpen) => (
          <>
            <ContextMenu items={[{ id: 'edit', label: 'Edit', onSelect: () => setOpen(true) }]}>
              <Button>Row</Button>
            </ContextMenu>
            <Dialog title="Edit" open={isOpen} onOpenChange={setOpen} footer={<Button>Save</Button>} />
          </>
        )}
      </Owner>,
    )
    await button('Row').click({ button: 'right' })
    await page.getByRole('menuitem').click()
    await expect.element(button('Save')).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(button('Row')).toHaveFocus()
    // A menu or dialog that left `pointer-events` switched off on the body would make the whole
    // window deaf to the mouse.
    expect(document.body.style.pointerEvents).toBe('')
  })

  test('acts on keys that are pressed before any timer runs, like a select and a popover', async () => {
    const options = ['Edit', 'Next'].map((label) => ({ id: label, value: label, label }))
    const items = options.map((option) => ({ ...option, onSelect: () => button(option.label).element().focus() }))
    await draw(
      <>
        <Menu trigger={<Button>Menu</Button>} items={items} />
        <ContextMenu items={items}>
          <Button>Row</Button>
        </ContextMenu>
        <Select aria-label="Select" options={options} value="Edit" onValueChange={() => {}} />
        <Popover trigger={<Button>Popover</Button>}>
          <Input />
        </Popover>
        {options.map(({ label }) => (
          <Button key={label}>{label}</Button>
        ))}
      </>,
    )
    // Each row has an opener, the key that opens it, the keys pressed inside and the name of what
    // has the focus at the end. "n" and "e" must be read together as the start of "Next": taken
    // alone, "e" would jump to Edit. Two ArrowUps from Edit end on Edit again.
    for (const [opener, openKey, keys, focused] of [
      [button('Menu'), '{Enter}', ['ArrowDown', 'Enter'], 'Next'],
      [button('Menu'), '{Enter}', ['ArrowUp', 'ArrowUp', 'Enter'], 'Edit'],
      [button('Menu'), '{Enter}', ['n', 'e', 'Enter'], 'Next'],
      [button('Row'), '{Shift>}{F10}{/Shift}', ['End', 'Enter'], 'Next'],
      [button('Row'), '{Shift>}{F10}{/Shift}', ['Escape'], 'Row'],
      [page.getByRole('combobox'), '{Enter}', ['ArrowDown', 'Enter'], 'Select'],
      [button('Popover'), '{Enter}', ['Escape'], 'Popover'],
    ] as const) {
      const place = opener.element() as HTMLElement
      place.focus()
      await userEvent.keyboard(openKey)
      await expect.poll(() => document.activeElement === place).toBe(false)
      for (const key of keys) {
        // Sent from within the page, with nothing but microtasks between the keys. Any step that
        // waits for a timer has not happened yet when the next key arrives, or when the focus is
        // checked below without polling.
        document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
        // React draws within a few microtasks.
        for (let turn = 0; turn < 20; turn++) await Promise.resolve()
      }
      expect(document.activeElement).toHaveAccessibleName(focused)
    }
  })

  // Dangerous entries move to the end behind one separator, in their given order. Separators that
  // come first, last or twice in a row disappear. Where all entries are dangerous, as in "delete!
  // - purge!", none is left between them, and a lone separator gives an empty menu.
  test.each([
    ['edit delete! - copy', 'edit - copy - delete!'],
    ['- edit - - copy -', 'edit - copy'],
    ['delete! - purge!', 'delete! purge!'],
    ['delete! edit -', 'edit - delete!'],
    ['-', ''],
  ])('with the entries "%s" shows them as "%s"', (given, ordered) => {
    // A "-" stands for a separator, with its position as id so that several stay distinct. A "!"
    // at the end marks a dangerous entry and remains part of its label.
    const entries = given.split(' ').map((label, at): MenuEntry => {
      return label === '-'
        ? { id: `${at}`, type: 'separator' }
        : { id: label, label, danger: label.endsWith('!'), onSelect() {} }
    })
    expect(
      orderMenuEntries(entries)
        .map((entry) => ('label' in entry ? entry.label : '-'))
        .join(' '),
    ).toBe(ordered)
  })
})

test('a tooltip shows on focus, and one that was disabled meanwhile does not appear later', async () => {
  const sample = (disabled: boolean) => (
    <Tooltip content="Hosts" disabled={disabled}>
      <Button>Go</Button>
    </Tooltip>
  )
  const { rerender } = await draw(sample(false))
  await userEvent.keyboard('{Tab}')
  await expect.element(button('Go')).toHaveAccessibleDescription('Hosts')
  // The button keeps the focus throughout. Enabling the tooltip again is no new reason to show it.
  await rerender(sample(true))
  await rerender(sample(false))
  await expect.element(page.getByRole('tooltip')).not.toBeInTheDocument()
})

/**
 * Starts with text, so that the first Escape has something to clear.
 */
function Search() {
  const [query, setQuery] = useState('abc')
  return <SearchField value={query} onChange={setQuery} />
}

function Cancel({ then }: { then: () => void }) {
  const requestClose = useRequestClose()
  return <Button onClick={() => requestClose(then)}>Cancel</Button>
}

/**
 * Drawn apart from the dialog and placed directly in the body, it has to cover layers that it does
 * not contain, so its z-index decides.
 */
function Lock() {
  useInertBehind(true)
  return createPortal(
    <div data-lock-root className="fixed inset-0 bg-background">
      <Input aria-label="PIN" />
    </div>,
    document.body,
  )
}

// The new `key` replaces the answered question with a fresh one, whose Confirm lies under the
// pointer when the second click comes. That click must not count: the double click leads from 0 to
// 1 and the single one to 2, where counting every click would give 3.
test('a double click answers only one question, and not the next one in the same place', async () => {
  await draw(
    <Owner initial={0}>
      {(count, setCount) => (
        <ConfirmDialog key={count} open title="Replace?" onConfirm={() => setCount(count + 1)} onCancel={() => {}} />
      )}
    </Owner>,
  )
  await button('Confirm').dblClick()
  await button('Confirm').click()
  await expect.poll(ownedValue).toBe('2')
})
