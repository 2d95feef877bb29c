/*
 * Takes the AI assistant from its settings to two uses in a local shell, with a provider whose
 * replies the test sets through `says`. In the first, a question and selected output are sent
 * after a preview, with the saved password replaced. In the second, the command from the reply is
 * put at the prompt and runs only once Enter is pressed.
 */
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { openLocalShell, rowsOf, shows, typeInTerminal } from '../application/window-steps.ts'
import { hostIn } from '../profile/records.ts'
import { startAiProvider } from '../servers/ai-provider.ts'

test('a provider is set up, explains a selection without its password, and writes a command without running it', async () => {
  const provider = await startAiProvider()
  const application = await startApplication()
  onTestFinished(() => application.end())
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const [vault] = await invokeIn(page, 'vaults.list')
  // This saved password is the text that must be replaced when it turns up in terminal output
  // below.
  await invokeIn(page, 'entities.save', { entity: hostIn(vault!, { config: { password: 'correct-horse' } }) })

  await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('button', { name: /^AI/ }).click()
  await page.getByRole('switch', { name: 'AI assistant' }).click()
  await page.getByRole('switch', { name: 'Use an AI provider' }).click()
  await page.getByRole('textbox', { name: 'Base URL' }).fill(provider.origin)
  await button('Test connection').click()
  await button('large').click()
  await page.getByText('The model “large” is available.').waitFor()

  await openLocalShell(page)
  // The shell joins the quoted pieces to `login: correct-horse refused`. The typed line has a
  // quote inside the word, so the row filter below finds the output and not the command.
  await typeInTerminal(page, 'echo "login: "correct-"horse refused"\n')
  const refused = rowsOf(page).locator('> div').filter({ hasText: 'correct-horse' }).first()
  // `force`, because the widget handles the pointer in a layer above its rows.
  await refused.click({ clickCount: 3, force: true })
  await page.keyboard.press('Control+Shift+A')
  await page.getByRole('tab', { name: 'Explain or ask' }).click()
  provider.says = 'The password is wrong.'
  await page.getByRole('textbox', { name: 'Your question' }).fill('Why?')
  await page.keyboard.press('Enter')
  const preview = page.getByRole('dialog', { name: 'What will be sent' })
  await expect.poll(() => preview.locator('pre').allTextContents()).toEqual(['Why?', 'login: [REDACTED] refused'])
  await button('Send').click()
  await page.getByText('The password is wrong.').waitFor()
  expect(provider.messages()).toEqual(['Why?\n[selected]\nlogin: [REDACTED] refused'])

  await page.getByRole('tab', { name: 'Write a command' }).click()
  provider.says = '```sh\necho ran-$((6 * 7))\n```'
  await page.getByRole('textbox', { name: 'What do you want to do?' }).fill('multiply')
  await page.keyboard.press('Enter')
  await button('Send').click()

  await button('Insert at prompt').click()
  // The arithmetic still stands unevaluated. It takes the shell to turn 6 * 7 into ran-42, so that
  // text tells a command that ran from one that was only inserted.
  await shows(page, 'echo ran-$((6 * 7))')
  // `count` does not wait, so it is read after the inserted text has appeared.
  expect(await rowsOf(page).getByText('ran-42').count()).toBe(0)
  await page.keyboard.press('Enter')
  await shows(page, 'ran-42')
})
