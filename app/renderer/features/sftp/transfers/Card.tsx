import { useMutation } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { shownName } from '../../../format/file-name.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { reportFailure } from '../failures.ts'

interface CardProps {
  heading: ReactNode
  route: { from: string; to: string; dir: string; hint: string }
  children: ReactNode
  actions: ReactNode
}

/** The frame of a queued or unfinished transfer. In a wide panel, its parts are side by side. */
export function Card({ heading, route: { from, to, dir, hint }, children, actions }: CardProps) {
  return (
    <li className="grid items-center gap-x-5 gap-y-1.5 rounded-lg border bg-surface px-3 py-2 @xl:grid-cols-[minmax(0,1fr)_minmax(0,1fr)_minmax(9rem,auto)]">
      <div className="flex min-w-0 flex-col gap-1">
        <div className="flex items-center gap-2">{heading}</div>
        <p title={shownName(hint)} className="truncate text-sm text-muted">
          {from} → {to}: {shownName(dir)}
        </p>
      </div>
      <div className="flex min-w-0 flex-col gap-1.5 text-sm text-muted tabular-nums">{children}</div>
      <div className="flex justify-end gap-1">{actions}</div>
    </li>
  )
}

interface RequestButtonProps extends ButtonProps {
  request: () => Promise<unknown>
  failureTitle: string
}

/** Ignores further clicks while its request runs, which would start the transfer twice. */
export function RequestButton({ request, failureTitle, ...button }: RequestButtonProps) {
  const { mutate, isPending } = useMutation({
    mutationFn: request,
    onError: (error) => reportFailure(failureTitle, error),
  })
  return <Button size="sm" busy={isPending} onClick={() => mutate()} {...button} />
}
