/*
 * A `Dialog` whose placement is fixed to the side, whatever else is passed.
 */
import { Dialog, type DialogProps } from './Dialog.tsx'

export function SidePanel(props: Omit<DialogProps, 'placement' | 'size'>) {
  return <Dialog {...props} placement="side" />
}
