/*
 * Places a help tip beside a button. The help id goes to the tip and the remaining props to the
 * button, inside one shared help scope.
 */
import type { HelpId } from '#core-model/help/field-help'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'

/** A button whose consequences need more explanation than its label. */
export function ActionWithHelp({ help, ...button }: ButtonProps & { help: HelpId }) {
  return (
    <span {...helpScope} className="inline-flex items-center gap-1.5">
      <Button {...button} />
      <InfoTip help={help} />
    </span>
  )
}
