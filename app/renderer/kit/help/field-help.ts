import { useCallback, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import type { FieldHelpEntry } from '#core-model/help/entry'
import type { HelpId } from '#core-model/help/field-help'
import { createLogger } from '#core-model/logger'

export interface FieldHelp {
  label?: string
  summary: string
  /** The default and an example, if the entry has them. */
  facts: [term: string, text: string][]
  caution?: string
}

const logger = createLogger('help')
const useCatalogue = create<Partial<Pick<typeof import('#core-model/help/field-help'), 'fieldHelp' | 'settingHelp'>>>(
  () => ({}),
)

/** The help texts of a field in the interface's language. The catalogue is loaded when first needed. */
export function useFieldHelp(id: HelpId, isWanted: boolean): FieldHelp | undefined {
  const { t } = useTranslation()
  const { t: helpText } = useTranslation('fieldHelp')
  const entry = useCatalogue(({ fieldHelp }) => fieldHelp?.(id))
  useEffect(() => {
    if (isWanted && !entry) loadCatalogue()
  }, [isWanted, entry])
  if (!entry) return undefined

  // The English entry decides which parts exist, because a translation may be outdated. No interpolation, so that a
  // {{name}} in the help of snippets stays as it is.
  function translated(part: keyof FieldHelpEntry, english: string): string {
    const key: string = `${id}.${part}`
    return helpText(key, { defaultValue: english, skipInterpolation: true })
  }
  return {
    label: entry.label && translated('label', entry.label),
    summary: translated('summary', entry.summary),
    facts: (['default', 'example'] as const).flatMap((part): FieldHelp['facts'] =>
      entry[part] ? [[t(`help.${part}`), translated(part, entry[part])]] : [],
    ),
    caution: entry.caution && translated('caution', entry.caution),
  }
}

/** What the help says about a setting, for searches. Undefined for one without help, and until the catalogue is there. */
export function useSettingsHelp(isWanted: boolean): (settingKey: string) => string | undefined {
  const { t } = useTranslation('fieldHelp')
  const english = useCatalogue(({ settingHelp }) => settingHelp)
  useEffect(() => {
    if (isWanted && !english) loadCatalogue()
  }, [isWanted, english])
  return useCallback(
    (settingKey) => {
      const key: string = `settings.${settingKey}.summary`
      const defaultValue = english?.(settingKey)
      return defaultValue && t(key, { defaultValue, skipInterpolation: true })
    },
    [t, english],
  )
}

function loadCatalogue(): void {
  import('#core-model/help/field-help').then(
    ({ fieldHelp, settingHelp }) => useCatalogue.setState({ fieldHelp, settingHelp }),
    (error: unknown) => logger.error('the field help did not load', { error }),
  )
}
