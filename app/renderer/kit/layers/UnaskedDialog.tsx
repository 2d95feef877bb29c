import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { DialogFrame, type DialogFrameProps } from './DialogFrame.tsx'
import { isKeyboardTaken, offer } from './offers.ts'

interface UnaskedDialogProps extends Omit<DialogFrameProps, 'dismissible' | 'onDismiss' | 'startsOnContainer'> {
  title: string
  /** Without it, only the dialog's buttons close it. */
  onDismiss?: () => void
}

/**
 * A question that nobody here has opened. While somebody types, it waits in the corner of the window. Whoever then opens it
 * gets the focus on a field or on the button that `takesKeys`, which must be a harmless one.
 */
export function UnaskedDialog(props: UnaskedDialogProps) {
  const { title, onDismiss } = props
  const { t } = useTranslation()
  const [state, setState] = useState<'new' | 'waiting' | 'open' | 'answering'>('new')
  const wait = useEffectEvent(() => offer({ title, label: t('actions.answer'), accept: () => setState('answering') }))
  useEffect(() => (state === 'waiting' ? wait() : undefined), [state])

  function decide(mark: HTMLElement | null): void {
    if (mark) setState(isKeyboardTaken() ? 'waiting' : 'open')
  }
  // Called once this is in the page: a question that was answered just before is gone by then, and its field with it.
  if (state === 'new') return <i hidden ref={decide} />
  if (state === 'waiting') return null
  return (
    <DialogFrame
      {...props}
      startsOnContainer={state === 'open'}
      dismissible={onDismiss !== undefined}
      onDismiss={() => onDismiss?.()}
    />
  )
}
