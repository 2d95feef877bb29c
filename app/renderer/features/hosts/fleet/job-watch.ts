import { useEffect, useRef, useState } from 'react'

/** A kind of job that runs in the main process, and sends its whole state at every change. */
export interface JobSource<View> {
  /** Returns the unsubscribe function. */
  listen: (listener: (view: View) => void) => () => void
  idOf: (view: View) => string
  /** Called when the job has ended and no dialog shows it any more. */
  forget?: (view: View) => void
}

/** Starts or repeats the job. Undefined if nothing was started. */
type JobRequest<View> = () => Promise<View | undefined>

/** The job of a dialog, undefined until a request has started it. `source` must be a constant. */
export function useJob<View extends { running: boolean }>(source: JobSource<View>) {
  const [view, setView] = useState<View>()
  const watch = useRef<JobWatch<View>>(undefined)
  useEffect(() => {
    const own = (watch.current = new JobWatch(source, setView))
    return () => own.release()
  }, [source])
  return { view, ask: async (request: JobRequest<View>) => watch.current?.ask(request) }
}

class JobWatch<View extends { running: boolean }> {
  readonly #source: JobSource<View>
  readonly #show: (view: View) => void
  readonly #unsubscribe: () => void
  #view: View | undefined
  /** The newest state of each job while a request is pending, since a short job may end before its answer arrives. */
  #heard: Map<string, View> | undefined
  #isReleased = false

  constructor(source: JobSource<View>, show: (view: View) => void) {
    this.#source = source
    this.#show = show
    this.#unsubscribe = source.listen((view) => {
      const id = source.idOf(view)
      this.#heard?.set(id, view)
      if (this.#view && source.idOf(this.#view) === id) this.#take(view)
      this.#endIfOver()
    })
  }

  async ask(request: JobRequest<View>): Promise<void> {
    const heard = (this.#heard = new Map<string, View>())
    try {
      const answer = await request()
      if (answer) this.#take(heard.get(this.#source.idOf(answer)) ?? answer)
    } finally {
      this.#heard = undefined
      this.#endIfOver()
    }
  }

  /** A running job continues, and is watched until it ends. */
  release(): void {
    this.#isReleased = true
    this.#endIfOver()
  }

  #take(view: View): void {
    this.#view = view
    this.#show(view)
  }

  #endIfOver(): void {
    if (!this.#isReleased || this.#heard || this.#view?.running) return
    this.#unsubscribe()
    if (this.#view) this.#source.forget?.(this.#view)
  }
}
