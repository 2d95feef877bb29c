import { type ReactNode, createContext, use } from 'react'
import { ErrorText } from '../display/ErrorText.tsx'

const SettingErrorsContext = createContext<Readonly<Partial<Record<string, string>>>>({})
const SettingLocksContext = createContext<(settingKey: string) => ReactNode>(() => null)

/** A settings page stands inside both: why a setting was not saved, by key, and the notice of a team that governs it. */
export const SettingErrorsProvider = SettingErrorsContext.Provider
export const SettingLocksProvider = SettingLocksContext.Provider

export function RowError({ settingKey }: { settingKey?: string }) {
  if (!settingKey) return null
  const lock = use(SettingLocksContext)(settingKey)
  const error = use(SettingErrorsContext)[settingKey]
  return (
    <>
      {lock && <div className="w-full">{lock}</div>}
      {error && (
        <ErrorText small className="w-full">
          {error}
        </ErrorText>
      )}
    </>
  )
}
