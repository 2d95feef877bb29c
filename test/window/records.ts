import { page } from 'vitest/browser'
import { EntityView } from '#contract/ipc/views/entities'
import type { Entity, Vault } from '#core-model/records/entities'
import { viewOf } from '../profile/records.ts'
import type { Answers } from './bridge.ts'

/** Answers for reading these records, which the test may change. Saving succeeds but stores nothing. */
export function recordAnswers(vaults: Vault[], records: Entity[]): Answers {
  return {
    'vaults.list': () => vaults,
    'entities.list': ({ type }) => records.filter((record) => record.type === type).map(viewOf),
    'entities.get': ({ id }) => records.filter((record) => record.id === id).map(viewOf)[0] ?? null,
    'entities.save': ({ entity }) => EntityView.parse(viewOf(entity)),
    'entities.delete': () => {},
  }
}

/** Finds an option by its title, since its full name also contains badges and more lines. */
export const option = (title: string) =>
  page.getByRole('option').filter({ has: page.getByText(title, { exact: true }) })
export const field = (label: string) => page.getByRole('dialog').last().getByLabelText(label, { exact: true })
export const dialogButton = (name: string) => page.getByRole('dialog').last().getByRole('button', { name, exact: true })
