/*
 * Carries import drafts through the importer port as JSON: `draftInput` writes the content that
 * `jsonImporter` parses.
 */
import type { ImportDraft } from '#core-model/records/import-records'
import { emptyDraft } from '#import/draft'
import type { ImporterPort } from '#services/context'

type DraftHost = ImportDraft['hosts'][number]

/** Parses drafts from JSON, and exports the labels of hosts. */
export const jsonImporter: ImporterPort = {
  // Parsed fields replace those of the empty draft, so a test names only what matters to it.
  parse: async (source, { content }) => ({ ...emptyDraft(source), ...JSON.parse(content) }),
  toSshConfig: async ({ hosts }) => hosts.map(({ label }) => label).join(),
  toCsv: async ({ hosts }) => hosts.map(({ label }) => label).join(),
}

export const draftInput = (draft: Partial<ImportDraft>) => ({ content: JSON.stringify(draft) })

/**
 * The label is also the draft id, so hosts need different labels to be told apart.
 */
export const draftHost = (label: string, fields: Partial<DraftHost> = {}): DraftHost => ({
  draftId: label,
  parentDraftId: null,
  label,
  address: `${label}.example.com`,
  notes: '',
  config: {},
  tagNames: [],
  chainDraftIds: [],
  ...fields,
})
