import { type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { isVelmarchError } from '#core-model/errors'

/** An action that was refused until the person confirms their identity. */
interface Waiting {
  /** Settles the caller's promise, and never fails itself. */
  retry: () => Promise<void>
  giveUp: () => void
}

export interface ConfirmedActions {
  /** Runs an action, and again after a confirmation if the server or the lock demands one. */
  run: <Result>(action: () => Promise<Result>) => Promise<Result>
  /** Render this in the calling component. */
  dialog: ReactNode
}

export interface ConfirmationProps {
  onConfirmed: () => Promise<void>
  onClose: () => void
}

/** `refusal` is the error code that the dialog resolves. */
export function useConfirmedActions(refusal: string, Dialog: ComponentType<ConfirmationProps>): ConfirmedActions {
  const [waiting] = useState<Waiting[]>(() => [])
  const [isAsking, setAsking] = useState(false)

  function giveUp() {
    for (const action of waiting.splice(0)) action.giveUp()
    setAsking(false)
  }
  // When the caller unmounts, its promise must not stay pending, nor the change be made later.
  useEffect(() => () => waiting.splice(0).forEach((action) => action.giveUp()), [waiting])

  async function retryAll() {
    // More changes may be refused while these are running.
    while (waiting.length > 0) await Promise.all(waiting.splice(0).map(({ retry }) => retry()))
    setAsking(false)
  }

  async function run<Result>(action: () => Promise<Result>): Promise<Result> {
    try {
      return await action()
    } catch (error) {
      if (!isVelmarchError(error, refusal)) throw error
      return new Promise<Result>((resolve, reject) => {
        waiting.push({ retry: () => action().then(resolve, reject), giveUp: () => reject(error) })
        setAsking(true)
      })
    }
  }

  return { run, dialog: isAsking && <Dialog onConfirmed={retryAll} onClose={giveUp} /> }
}
