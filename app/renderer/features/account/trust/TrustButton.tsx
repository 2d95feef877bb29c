/*
 * Runs a trust action directly on a press and shows the button as busy meanwhile.
 */
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { type TrustAction, useTrustAction } from './trust-action.ts'

interface TrustButtonProps extends TrustAction, Pick<ButtonProps, 'variant' | 'aria-describedby'> {
  label: string
}

/**
 * The action's own fields are taken out here, so only the button's props are passed on.
 */
export function TrustButton({ label, request, done, doneVariant, ...button }: TrustButtonProps) {
  const { submit, isBusy } = useTrustAction({ request, done, doneVariant })
  return (
    <Button size="sm" busy={isBusy} onClick={submit} {...button}>
      {label}
    </Button>
  )
}
