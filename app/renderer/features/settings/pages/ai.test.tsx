/*
 * Runs the AI settings page in a browser with a prepared answer to the `ai.test` call and a chosen
 * stored provider. The tests act through roles and labels as a person would, then compare what
 * ended up in the stored settings. The first covers setup from nothing up to a chosen model, the
 * second the life of an API key.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { openSettings } from '../../../../../test/window/settings.ts'

const provider: AiProviderConfig = { kind: 'openai', baseUrl: 'https://ai.example', model: 'old' }
const field = (name: string) => page.getByRole('textbox', { name })
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The report's fields override an `ok` answer without models. To start without a provider, pass
 * null: leaving `stored` out gives the default one.
 */
async function openAiPage(report: Partial<InvokeAnswer<'ai.test'>>, stored: AiProviderConfig | null = provider) {
  const answer: InvokeAnswer<'ai.test'> = { status: 'ok', models: [], url: 'https://ai.example/v1/models', ...report }
  return openSettings('ai', { 'ai.test': () => answer }, { 'ai.provider': stored })
}

test('a provider is set up, tested with its saved settings, and one of its models chosen', async () => {
  const { stored, ...main } = await openAiPage({ status: 'no-model', models: ['small', 'large'] }, null)
  await page.getByRole('switch', { name: 'Use an AI provider' }).click()
  await page.getByRole('radio', { name: 'OpenAI' }).click()
  await expect.element(field('Base URL')).toHaveValue('https://api.openai.com')
  await field('Base URL').fill('http://ai.example')
  await expect.element(page.getByText(/http:\/\/ is only allowed/)).toBeVisible()
  await field('Base URL').fill('localhost:1234/v1/')
  await button('Test connection').click()
  // Choosing a model turns the `no-model` result into an available one without asking again, which
  // is why `ai.test` is expected only once.
  await button('large').click()
  await expect.element(page.getByText('The model “large” is available.', { exact: false })).toBeVisible()
  expect(stored['ai.provider']).toEqual({ kind: 'openai', baseUrl: 'http://localhost:1234', model: 'large' })
  expect(main.asked('ai.test')).toHaveLength(1)
  expect(await seriousFindings()).toEqual([])
})

test('a new key clears the test result of the old one, and is never shown', async () => {
  const { stored } = await openAiPage({ status: 'unauthorized' }, { ...provider, apiKey: SECRET_PLACEHOLDER })
  await button('Test connection').click()
  const refused = page.getByText(/refused the API key/)
  await expect.element(refused).toBeVisible()
  const key = page.getByLabelText('API key', { exact: true })
  // The placeholder and the blank text empty the field but save nothing. Only the last entry is a
  // key, and it is stored without its spaces.
  for (const typed of [SECRET_PLACEHOLDER, ' ', ' new-key ']) {
    await key.fill(typed)
    await userEvent.keyboard('{Enter}')
    await expect.element(key).toHaveValue('')
  }
  await expect.element(refused).not.toBeInTheDocument()
  await expect.poll(() => stored['ai.provider']).toEqual({ ...provider, apiKey: 'new-key' })
  await button('Remove key').click()
  // `toEqual` ignores properties that are undefined, so this holds whether `apiKey` is absent or
  // set to undefined.
  await expect.poll(() => stored['ai.provider']).toEqual(provider)
})
