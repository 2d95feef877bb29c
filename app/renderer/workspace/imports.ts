import { isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { withBusyToast } from '../kit/layers/toast.ts'
import { ignoreFailure } from '../state/subscriptions.ts'

/** Runs a request with a toast that can cancel it. Returns undefined if the person did. */
export function importWithToast<Result>(
  title: string,
  request: (importId: string) => Promise<Result>,
): Promise<Result | undefined> {
  const importId = newId()
  const action = { label: i18n.t('common:actions.cancel'), onSelect: () => cancelImport(importId) }
  return withBusyToast(title, () => unlessCancelled(request(importId)), action)
}

/** Returns undefined if the person has cancelled the import. */
export const unlessCancelled = <Result>(request: Promise<Result>): Promise<Result | undefined> =>
  request.catch((error: unknown) => {
    if (!isVelmarchError(error, 'CANCELLED')) throw error
    return undefined
  })

// Does nothing if the import has just ended.
export const cancelImport = (importId: string): void => ignoreFailure(invoke('import.cancel', { importId }))
