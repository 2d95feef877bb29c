/*
 * Connects one terminal to whatever address is typed and shows the progress beside the address
 * line. A submitted line goes through `readAddress`, and the resulting target through `connect` to
 * the `TerminalRuntime`, which is created on mount and lives in a ref outside React's rendering.
 * Later changes arrive as `session.state` events, which set the status and move the focus between
 * the terminal and the address line.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react'
import { errorMessage, on } from '../bridge.ts'
import { usePromptsStore } from '../state/prompts.ts'
import { type Target, TerminalRuntime, deliverOutput } from '../workspace/runtime/runtime.ts'
import { DEFAULT_TERMINAL_OPTIONS } from '../workspace/runtime/look.ts'
import { readAddress } from './address.ts'
import { texts } from './texts.ts'

/**
 * A new status replaces the old one whole, so flags left out are cleared. An unreadable address
 * sets no `canRetry`, as there is no target to try.
 */
type Status = { text: string; isFailure?: boolean; canRetry?: boolean }

/** One line to type an address, and below it the terminal. */
export function Road() {
  const place = useRef<HTMLDivElement>(null)
  const addressLine = useRef<HTMLInputElement>(null)
  const runtime = useRef<TerminalRuntime>(undefined)
  // The target of the latest attempt. Retrying uses it, even if the address line has been edited
  // since.
  const [target, setTarget] = useState<Target>()
  const [status, setStatus] = useState<Status>({ text: texts.idle })

  useEffect(() => {
    const terminal = new TerminalRuntime(DEFAULT_TERMINAL_OPTIONS)
    runtime.current = terminal
    place.current?.append(terminal.element)
    terminal.terminal.fit()
    const resized = new ResizeObserver(() => terminal.terminal.fit())
    resized.observe(place.current!)
    const stops = [
      deliverOutput(),
      on('session.state', ({ sessionId, state, error, exitCode }) => {
        // Events of other sessions arrive here too. The id is read from the runtime at each event,
        // because this effect runs once per mount and must not keep an old one.
        if (sessionId !== terminal.sessionId) return
        if (state === 'closed' || state === 'error') {
          usePromptsStore.getState().withdraw(sessionId)
          addressLine.current?.focus()
        } else if (state === 'ready') terminal.terminal.focus()
        setStatus(statusOf(state, error?.message, exitCode))
      }),
    ]
    // The subscriptions and the observer end before the terminal is disposed, so neither calls
    // into it afterwards.
    return () => {
      for (const stop of stops) stop()
      resized.disconnect()
      terminal.dispose()
    }
  }, [])

  async function connect(next: Target): Promise<void> {
    setTarget(next)
    setStatus({ text: texts.states.connecting })
    runtime.current?.terminal.reset()
    try {
      await runtime.current?.connect(next)
    } catch (error) {
      // Covers a connection attempt that rejects. Sessions that end later are reported through
      // `session.state` instead.
      setStatus({ text: errorMessage(error), isFailure: true, canRetry: true })
    }
  }

  function submit(event: FormEvent): void {
    event.preventDefault()
    const read = readAddress(addressLine.current?.value ?? '')
    if ('problem' in read) setStatus({ text: texts.problems[read.problem], isFailure: true })
    else void connect(read)
  }

  return (
    <div className="flex h-full flex-col">
      <form onSubmit={submit} className="flex items-center gap-3 border-b bg-surface px-3 py-2">
        <input
          ref={addressLine}
          autoFocus
          aria-label={texts.address}
          placeholder={texts.placeholder}
          spellCheck={false}
          className="h-7 w-96 rounded border border-border bg-background px-2 font-mono text-text placeholder:text-subtle"
        />
        <button className="h-7 rounded bg-primary px-3 font-medium text-on-primary active:opacity-80">
          {texts.connect}
        </button>
        <output className={status.isFailure ? 'truncate text-danger' : 'truncate text-muted'}>{status.text}</output>
        {status.canRetry && target && (
          <button type="button" onClick={() => void connect(target)} className="shrink-0 text-primary underline">
            {texts.again}
          </button>
        )}
      </form>
      <div className="relative min-h-0 flex-1 bg-[#10131a] p-1.5">
        <div ref={place} className="h-full w-full" data-testid="terminal" />
      </div>
    </div>
  )
}

/**
 * An exit code of 0 or none reads as plainly closed, while 3 gives `texts.exited(3)`. Both offer a
 * retry but are not marked as failures, unlike the `error` state.
 */
function statusOf(state: keyof typeof texts.states, error: string | undefined, exitCode: number | undefined): Status {
  if (state === 'error') return { text: error ?? texts.states.error, isFailure: true, canRetry: true }
  if (state !== 'closed') return { text: texts.states[state] }
  return { text: exitCode ? texts.exited(exitCode) : texts.states.closed, canRetry: true }
}
