import { DialogFrame, type DialogFrameProps } from '../../kit/layers/DialogFrame.tsx'

/** The main process waits for an answer, so the dialog can be closed only by its buttons. */
export function PromptDialog(props: Omit<DialogFrameProps, 'dismissible' | 'onDismiss'>) {
  return <DialogFrame {...props} dismissible={false} onDismiss={() => {}} />
}
