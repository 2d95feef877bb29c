import { type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { isVelmarchError } from '#core-model/errors'

/** An action that was refused until the person has confirmed who they are. */
interface Waiting {
  /** Settles its caller's promise, and never fails itself. */
  retry: () => Promise<void>
  giveUp: () => void
}

export interface ConfirmedActions {
  /** Runs an action, and once more if it is first to be known who asks. */
  run: <Result>(action: () => Promise<Result>) => Promise<Result>
  /** Belongs among the caller's elements. */
  dialog: ReactNode
}

export interface ConfirmationProps {
  onConfirmed: () => Promise<void>
  onClose: () => void
}

/** `refusal`: the code of what the dialog sets right. */
export function useConfirmedActions(refusal: string, Dialog: ComponentType<ConfirmationProps>): ConfirmedActions {
  const [waiting] = useState<Waiting[]>(() => [])
  const [isAsking, setAsking] = useState(false)

  function giveUp() {
    for (const action of waiting.splice(0)) action.giveUp()
    setAsking(false)
  }
  // A caller that has gone must not wait for ever, nor may its change still be made.
  useEffect(() => () => waiting.splice(0).forEach((action) => action.giveUp()), [waiting])

  async function retryAll() {
    // Another change may be refused while these are on their way.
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
