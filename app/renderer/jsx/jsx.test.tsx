/*
 * Draws real components in a browser and checks what a reader sees when a text holds signs that
 * change its look: direction overrides, joiners, mixed scripts and long runs of blanks. Such signs
 * must show in the window, yet a copied text must stay as it was.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { button, draw } from '../../../test/window/kit.tsx'
import { CodeBlock } from '../kit/display/CodeBlock.tsx'
import { OutsideText } from '../kit/display/OutsideText.tsx'
import { ConfirmDialog } from '../kit/layers/ConfirmDialog.tsx'

const ignore = () => {}

test('no text of the window can look like another one, also in the components of libraries', async () => {
  // The name goes through a dialog title, a title attribute, a plain child and a nested list,
  // which are separate ways into the props.
  const name = 'a\u202eb'
  await draw(
    <ConfirmDialog open title={`Open ${name}?`} onConfirm={ignore} onCancel={ignore}>
      <p title={name}>
        {name} {[name]} пароль
      </p>
    </ConfirmDialog>,
  )
  const dialog = page.getByRole('dialog', { name: 'Open a\\u202eb?' })
  await expect.element(dialog.getByTitle('a\\u202eb')).toMatchTextContent('a\\u202eb a\\u202eb пароль')
})

test('a copied text is the original one', async () => {
  const copied: string[] = []
  // The new length is above 0, so this reports a successful copy.
  const copy = async (text: string) => copied.push(text) > 0
  await draw(<CodeBlock onCopy={copy}>{'ls # \u202e'}</CodeBlock>)
  await expect.element(page.getByText('ls # \\u202e')).toBeVisible()
  await button('Copy').click()
  expect(copied).toEqual(['ls # \u202e'])
})

test('signs of a command keep their order between Hebrew words', async () => {
  await draw(<CodeBlock>{'א;1;ב'}</CodeBlock>)
  // Without isolation, the signs between two Hebrew words would run from right to left and the
  // second word would stand on the left.
  const [first, second] = page.getByText(/^[אב]$/).elements()
  expect(first!.getBoundingClientRect().right).toBeLessThan(second!.getBoundingClientRect().left)
})

test('a Persian word in a command is one word', async () => {
  await draw(<CodeBlock>{'echo می\u200cخواهم'}</CodeBlock>)
  await expect.element(page.getByText('می\u200cخواهم', { exact: true })).toBeVisible()
})

test('blanks push no part of a command out of sight', async () => {
  await draw(<OutsideText isCommand>{`ls${'\xa0'.repeat(9000)};${'\n \n'.repeat(99)}id`}</OutsideText>)
  // Equal heights mean that nothing is left to scroll to, so “id” is in view despite the blanks.
  const { scrollHeight, clientHeight } = page.getByText(/^ls\s+;\s+id$/).element()
  expect(scrollHeight).toBe(clientHeight)
})
