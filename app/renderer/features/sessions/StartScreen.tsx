/*
 * Draws a screen with one address field, a connect button and two buttons for actions that also
 * have shortcuts. The typed text stays in the DOM and is read through a ref when the form is
 * submitted; React state holds just the kind of the last input error. Good input goes on to
 * openConnectLink, empty input opens a local terminal, and other input sets the error, which takes
 * the place of the hint until the text changes.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type ConnectInputError, parseConnectInput } from '#core-model/connect/connect-input'
import type { ActionId } from '#core-model/settings/shortcuts'
import { runAction } from '../../commands/actions.ts'
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform, useShortcut } from '../../commands/shortcuts.ts'
import { BrandMark } from '../../kit/display/BrandMark.tsx'
import { Button } from '../../kit/controls/Button.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { useIsAppBlocked } from '../../state/lock.ts'
import { noteUnsupported, openConnectLink } from '../../workspace/open-link.ts'
import { openLocalTerminal } from '../../workspace/open-local.ts'

/** One line to type an address. */
export function StartScreen() {
  const { t } = useTranslation(['sessions', 'hosts', 'palette'])
  const input = useRef<HTMLInputElement>(null)
  const [problem, setProblem] = useState<ConnectInputError>()
  // At a first start the screen is drawn behind the lock, where nothing can take the focus.
  const isAppBlocked = useIsAppBlocked()
  // Runs after mounting and again whenever the lock state changes, so the field gets the focus
  // once the lock has gone. With an empty dependency list the one attempt would be made behind the
  // lock and be lost.
  useEffect(() => input.current?.focus(), [isAppBlocked])

  // An error needs no clearing on the good path, because a change of the text has already removed
  // it. Submitting the same wrong text again just sets the same error.
  function submit(): void {
    const read = parseConnectInput(input.current!.value)
    if (read.ok) {
      noteUnsupported(read.link)
      // Its pane tells how it goes.
      void openConnectLink(read.link)
    } else if (read.error === 'empty') openLocalTerminal()
    else setProblem(read.error)
  }

  // The hint and the error share one live region, which also describes the input, so a new error
  // is announced without moving the focus.
  return (
    <div className="flex size-full overflow-y-auto p-6">
      <div className="m-auto flex w-lg max-w-full flex-col items-center pb-titlebar">
        <BrandMark />
        <h1 className="mt-4 mb-5 text-xl font-semibold">{t('pickHost')}</h1>
        <Form onSubmit={submit} className="flex w-full gap-2">
          <Input
            ref={input}
            aria-label={t('start.address')}
            aria-describedby="start-hint"
            placeholder={t('hosts:quickConnect.placeholder')}
            invalid={problem !== undefined}
            onChange={() => setProblem(undefined)}
            className="h-10 px-3 font-mono"
          />
          <Button type="submit" variant="primary" className="h-10! px-4!">
            {t('hosts:quickConnect.connect')}
          </Button>
        </Form>
        <p id="start-hint" aria-live="polite" className="mt-2.5 min-h-8 text-center text-sm text-muted">
          {problem ? <span className="text-danger">{t(`hosts:quickConnect.errors.${problem}`)}</span> : t('start.hint')}
        </p>
        <div className="mt-4 flex w-64 flex-col">
          <Shortcut action="palette.open" label={t('palette:title')} />
          <Shortcut action="terminal.local" label={t('menu.local')} />
        </div>
      </div>
    </div>
  )
}

/**
 * Clicking runs the same action as the keys do, and the keys are drawn only if the action has an
 * accelerator at the moment.
 */
function Shortcut({ action, label }: { action: ActionId; label: string }) {
  const accelerator = useShortcut(action)
  return (
    <Button variant="text" align="between" className="font-normal text-muted" onClick={() => runAction(action)}>
      {label}
      {accelerator && <Kbd accelerator={accelerator} platform={shortcutPlatform()} />}
    </Button>
  )
}
