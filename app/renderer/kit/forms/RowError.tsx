import { type ReactNode, createContext, use } from 'react'
import { ErrorText } from '../display/ErrorText.tsx'

const SettingErrorsContext = createContext<Readonly<Partial<Record<string, string>>>>({})
const SettingLocksContext = createContext<(settingKey: string) => ReactNode>(() => null)

/** A settings page provides both by setting key: the error of the last save, and the notice of a team's policy. */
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
