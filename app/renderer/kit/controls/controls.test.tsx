/*
 * Tests the controls in a real browser, mostly through the keyboard and by their accessible roles
 * and names. An `Owner` holds the value that a control reports, and `ownedValue` reads it back as
 * text, so one table can cover controls with different kinds of values. The later tests cover what
 * needs more than one value: lists that change, compositions, forms, fields and forced colours.
 */
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { Owner, button, draw, ownedValue } from '../../../../test/window/kit.tsx'
import { Button } from './Button.tsx'
import { Checkbox } from './Checkbox.tsx'
import { Combobox } from './Combobox.tsx'
import { Disclosure } from './Disclosure.tsx'
import { Field } from '../forms/Field.tsx'
import { Form } from '../forms/Form.tsx'
import { IconButton } from './IconButton.tsx'
import { Input } from './Input.tsx'
import { NumberField } from './NumberField.tsx'
import { rankOptions } from './options.ts'
import { SettingErrorsProvider } from '../forms/RowError.tsx'
import { SearchField } from './SearchField.tsx'
import { SegmentedControl } from './SegmentedControl.tsx'
import { Select } from './Select.tsx'
import { SwitchRow } from '../forms/SwitchRow.tsx'
import { Tabs } from './Tabs.tsx'
import { Textarea } from './Textarea.tsx'

type Control = (value: string, set: (value: string) => void) => ReactNode

/**
 * The disabled option lies between enabled ones, so moving from "Cross" to "None" has to skip it.
 * The empty value checks that "None" is not mistaken for no selection.
 */
const OPTIONS = [
  { value: '', label: 'None' },
  { value: 'b', label: 'Bar', disabled: true },
  { value: 'c', label: 'Cross' },
  { value: 'd', label: 'Dot' },
]
/**
 * Enough options that drawing them all would be noticed by the test that counts the rendered ones.
 */
const MANY = Array.from({ length: 20_000 }, (_, index) => ({ value: `id${index}`, label: `host ${index}` }))
/**
 * Leaves out "None" and the disabled "Bar", so the tabs are "Cross" and "Dot".
 */
const TABS = OPTIONS.slice(2).map((option) => ({ ...option, content: option.label }))

/**
 * Each entry adapts a control to a string value, with booleans written as "true" and "false".
 * `satisfies` keeps the exact names, so the table below can only refer to controls that exist.
 */
const CONTROLS = {
  number: (value, set) => <NumberField value={value} onValueChange={set} />,
  'number from 1 to 10': (value, set) => <NumberField min={1} max={10} value={value} onValueChange={set} />,
  search: (value, set) => <SearchField value={value} onChange={set} />,
  segments: (value, set) => <SegmentedControl options={OPTIONS} value={value} onChange={set} />,
  checkbox: (value, set) => (
    <Checkbox
      label="On"
      checked={value === 'mixed' ? 'indeterminate' : value === 'true'}
      onCheckedChange={(on) => set(`${on}`)}
    />
  ),
  switch: (value, set) => (
    <SwitchRow label="On" help="host.agentForwarding" value={value === 'true'} onValueChange={(on) => set(`${on}`)} />
  ),
  tabs: (value, set) => <Tabs items={TABS} value={value} onValueChange={set} />,
  disclosure: (value, set) => (
    <Disclosure title="More" open={value === 'true'} onOpenChange={(open) => set(`${open}`)}>
      Inside
    </Disclosure>
  ),
  combobox: (value, set) => <Combobox options={MANY} value={value} onValueChange={set} />,
} satisfies Record<string, Control>

test('tabs continue on a second line where one is too short', async () => {
  await draw(
    <div style={{ width: 80 }}>
      <Tabs items={TABS} value="c" onValueChange={() => {}} />
    </div>,
  )
  await expect.element(page.getByRole('tab', { name: 'Dot' })).toBeVisible()
  // If the tabs stayed on one line, they would be wider than the 80 pixels, and the scroll width
  // would exceed the client width.
  const { scrollWidth, clientWidth } = page.getByRole('tablist').element()
  expect(scrollWidth).toBe(clientWidth)
})

// In an empty number field, the first arrow key lands on the minimum: up gives 1 and then 2, and
// down gives 0, which is raised to 1. Without a minimum it starts from 0, so down gives -1. Typing
// "-52" with a minimum of 1 drops the sign. In the segments, the enabled values are "", "c" and
// "d", so two steps from "c" wrap around to "".
test.each<[control: keyof typeof CONTROLS, before: string, keys: string, after: string]>([
  ['number', '', '{ArrowDown}', '-1'],
  ['number', '', '-1-2.5 x', '-125'],
  ['number from 1 to 10', '', '{ArrowUp}{ArrowUp}', '2'],
  ['number from 1 to 10', '', '{ArrowDown}', '1'],
  ['number from 1 to 10', '', '-52', '52'],
  ['number from 1 to 10', '52', '{ArrowDown}', '10'],
  ['search', 'abc', '{Escape}', ''],
  ['search', 'abc', '{Tab}{Enter}x', 'x'],
  ['segments', '', '{ArrowRight}', 'c'],
  ['segments', 'c', '{ArrowDown}{ArrowDown}', ''],
  ['segments', '', '{End}{ArrowLeft} ', 'c'],
  ['segments', 'unknown', '{ArrowLeft}', 'c'],
  ['checkbox', 'mixed', ' ', 'true'],
  ['checkbox', 'true', ' ', 'false'],
  ['switch', 'false', ' ', 'true'],
  ['tabs', 'c', '{ArrowRight}', 'd'],
  ['disclosure', 'true', '{Enter}', 'false'],
  ['combobox', '', '{Enter}h1999{ArrowDown}{Enter}', 'id10999'],
  ['combobox', 'id15000', '{ArrowDown}{ArrowUp}{Enter}', 'id14999'],
])('%s with the value "%s" handles %s', async (control, before, keys, after) => {
  await draw(<Owner initial={before}>{CONTROLS[control]}</Owner>)
  // The first Tab enters the control. In the search row with a second Tab, the focus goes on to
  // the clear button, and the "x" arrives only if clearing puts the focus back into the input.
  await userEvent.keyboard(`{Tab}${keys}`)
  await expect.poll(ownedValue).toBe(after)
})

test('a list that changes while it is open keeps its highlighted entry, and Enter chooses no other in its place', async () => {
  const chosen: string[] = []
  const picker = (...labels: string[]) => (
    <Combobox
      options={labels.map((label) => ({ value: label, label }))}
      value={undefined}
      onValueChange={(value) => chosen.push(value)}
    />
  )
  const { rerender } = await draw(picker('staging', 'web'))
  await userEvent.keyboard('{Tab}{Enter}{ArrowDown}')
  // The new entry moves "web" from the second place to the third. A highlight kept by position
  // would now be on "staging".
  await rerender(picker('a new one', 'staging', 'web'))
  await expect.element(page.getByRole('option', { name: 'web' })).toHaveAttribute('aria-selected', 'true')
  // The highlighted entry is gone now, so Enter must not fall through to whichever entry took its
  // place.
  await rerender(picker('a new one', 'staging'))
  await userEvent.keyboard('{Enter}')
  expect(chosen).toEqual([])
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(chosen).toEqual(['staging'])
})

test('a select skips disabled options, and accepts an option with an empty value', async () => {
  await draw(
    <Owner initial="c">{(value, set) => <Select options={OPTIONS} value={value} onValueChange={set} />}</Owner>,
  )
  await userEvent.keyboard('{Tab}{Enter}')
  // The list opens at the current value, not at its first entry.
  await expect.element(page.getByRole('option', { name: 'Cross' })).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(page.getByRole('option', { name: 'None' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('combobox')).toMatchTextContent('None')
  // Choosing closes the list, and the focus must be back on the button for the keyboard to go on
  // from there.
  await expect.element(page.getByRole('combobox')).toHaveFocus()
})

test('a combobox opens at its value, renders few of many options, and says when none matches', async () => {
  await draw(<Owner initial="id15000">{CONTROLS.combobox}</Owner>)
  await page.getByRole('combobox').click()
  await expect.element(page.getByRole('option', { name: 'host 15000', selected: true })).toBeInViewport()
  expect(page.getByRole('option').length).toBeLessThan(40)
  // Enter with no match must leave the list open, or the message would be gone before the next
  // check.
  await userEvent.keyboard('zz{Enter}')
  await expect.element(page.getByText('Nothing matches your search.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Escape gives up the search but not the value.
  await expect.element(page.getByRole('combobox').filter({ hasText: 'host 15000' })).toHaveFocus()
})

test('options are ranked by how well they match', () => {
  // Each value contains "db", yet "web" and "d-x-b" must not be found: a value does not count
  // while labels match. The space and the capitals in the searches must make no difference.
  const options = ['d-x-b', 'old db', 'DB main', 'web'].map((label, index) => ({ label, value: `${index}db` }))
  expect(rankOptions([{ label: 'id', value: 'db7' }, ...options], ' db').map(({ label }) => label)).toEqual([
    'DB main',
    'old db',
  ])
  // With no matching label, the option is found by its value.
  expect(rankOptions([{ label: 'id', value: 'db7' }], 'DB').map(({ label }) => label)).toEqual(['id'])
})

test('Enter that ends a composition neither selects nor submits, and only submit buttons submit', async () => {
  const onSubmit = vi.fn()
  await draw(
    <Form onSubmit={onSubmit}>
      <Input aria-label="Name" />
      <Owner initial="">{CONTROLS.combobox}</Owner>
      <Button>Plain</Button>
      <IconButton label="Icon" />
    </Form>,
  )
  // Imitates an input method through the browser's debugging protocol: text is being composed,
  // Enter is pressed to accept it, and then the text is inserted. Ordinary simulated typing would
  // not start a composition.
  async function compose(text: string) {
    await cdp().send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 })
    await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
    await cdp().send('Input.insertText', { text })
  }
  await button('Plain').click()
  await button('Icon').click()
  await page.getByLabelText('Name').click()
  await compose('あ')
  await page.getByRole('combobox').click()
  await compose('7')
  // Covers both the clicks on the two plain buttons and the two compositions: nothing was chosen
  // and nothing submitted.
  expect([ownedValue(), onSubmit.mock.calls]).toEqual(['', []])

  // The same key outside a composition does choose, which shows that the checks above did not pass
  // merely because Enter had no effect.
  await userEvent.keyboard('{Enter}')
  await expect.poll(ownedValue).toBe('id7')
  await userEvent.type(page.getByLabelText('Name'), '{Enter}')
  expect(onSubmit).toHaveBeenCalledOnce()
})

test('Enter in a checkbox presses the default button, if there is one and it is enabled', async () => {
  const onSubmit = vi.fn()
  const drawForm = (disabled: boolean) =>
    draw(
      <Form onSubmit={onSubmit}>
        <Owner initial="">{CONTROLS.checkbox}</Owner>
        <Button type="submit" disabled={disabled} />
      </Form>,
    )
  // The disabled case comes first, so the single call counted at the end can only come from the
  // enabled button.
  await drawForm(true)
  await userEvent.keyboard('{Tab}{Enter}')
  expect(onSubmit).not.toHaveBeenCalled()
  await drawForm(false)
  await userEvent.keyboard('{Tab}{Enter}')
  expect(onSubmit).toHaveBeenCalledOnce()
})

const ignore = () => {}

// Two rows have the role "textbox", so the title also contains the row's number.
test.each([
  ['textbox', <Input key="input" id="it" />],
  ['textbox', <Textarea key="textarea" id="it" />],
  ['spinbutton', <NumberField key="number" id="it" value="" onValueChange={ignore} />],
  ['combobox', <Select key="select" id="it" options={OPTIONS} value="c" onValueChange={ignore} />],
  ['combobox', <Combobox key="combobox" id="it" options={OPTIONS} value="c" onValueChange={ignore} />],
])('control %# (%s) gets its name, description and error state from its field', async (role, control) => {
  // The hint is always passed, so the first check also shows that an error takes its place in the
  // description.
  const field = (error?: string) => (
    <Field label="Port" htmlFor="it" help="host.port" required hint="A hint" error={error}>
      {control}
    </Field>
  )
  const { rerender } = await draw(field('Wrong'))
  const found = page.getByRole(role, { name: 'Port', exact: true })
  await expect.element(found).toHaveAccessibleDescription('Wrong')
  await expect.element(found).toHaveAttribute('aria-invalid', 'true')
  await expect.element(found).toHaveAttribute('aria-required', 'true')
  await rerender(field())
  await expect.element(found).toHaveAccessibleDescription('A hint')
  // Without an error the attribute has to be absent, not "false", which is why `useFieldControl`
  // turns false into undefined.
  await expect.element(found).not.toHaveAttribute('aria-invalid')
})

test('a click on a settings row toggles its switch; one on its help or its error does not', async () => {
  await draw(
    <SettingErrorsProvider value={{ agent: 'Not saved' }}>
      <Owner initial={false}>
        {(value, set) => (
          <SwitchRow
            label="Agent"
            description="Why"
            help="host.agentForwarding"
            settingKey="agent"
            value={value}
            onValueChange={set}
          />
        )}
      </Owner>
    </SettingErrorsProvider>,
  )
  // The value starts as false and must still be so after the click on the error.
  await page.getByRole('alert').click()
  expect(ownedValue()).toBe('false')
  await page.getByText('Why', { exact: true }).click()
  // The click on the description has switched it on. If this one toggled too, the switch would be
  // off again at the check below.
  await button('About Agent').click()
  await expect.element(page.getByRole('switch', { name: 'Agent', exact: true })).toBeChecked()
})

test('with the colours of the system one still sees what is on and what is chosen', async () => {
  await draw(
    <>
      <SwitchRow label="On" value onValueChange={() => {}} />
      <SwitchRow label="Off" value={false} onValueChange={() => {}} />
      <SegmentedControl options={OPTIONS} value="c" onChange={() => {}} />
    </>,
  )
  // Forced colours replace the backgrounds that a page sets, so a state shown by background alone
  // could vanish. The computed colour is what is really drawn.
  const colour = (role: 'switch' | 'radio', name: string) =>
    getComputedStyle(page.getByRole(role, { name }).element()).backgroundColor
  await cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value: 'active' }] })
  try {
    // Polled because the track changes its colour in a transition.
    await expect.poll(() => colour('switch', 'On')).not.toBe(colour('switch', 'Off'))
    expect(colour('radio', 'Cross')).not.toBe(colour('radio', 'Dot'))
  } finally {
    // The emulation belongs to the page, not to this test, so it is undone even if a check fails.
    await cdp().send('Emulation.setEmulatedMedia', { features: [] })
  }
})
