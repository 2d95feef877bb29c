/*
 * Small muted text whose look is fixed, since no `className` is accepted.
 */
import type { ComponentProps } from 'react'

export const HelpText = (props: Pick<ComponentProps<'p'>, 'id' | 'hidden' | 'children'>) => (
  <p {...props} className="text-sm text-muted" />
)
