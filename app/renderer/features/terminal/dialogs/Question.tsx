/*
 * Wraps ConfirmDialog into a question that either answer closes, and lists titles for such
 * questions.
 */
import type { ComponentProps } from 'react'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'

type QuestionProps = Omit<ComponentProps<typeof ConfirmDialog>, 'open' | 'onCancel'> & { close: () => void }

export function Question({ close, onConfirm, ...props }: QuestionProps) {
  // Closing comes first, so an error thrown by the action cannot leave the question open.
  function confirm(): void {
    close()
    onConfirm()
  }
  return <ConfirmDialog open {...props} onCancel={close} onConfirm={confirm} />
}

export function Titles({ titles }: { titles: string[] }) {
  return (
    <ul className="list-disc pl-5 wrap-anywhere">
      {titles.map((title, at) => (
        <li key={at}>{title}</li>
      ))}
    </ul>
  )
}
