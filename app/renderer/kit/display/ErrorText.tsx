/*
 * Shows an error that screen readers announce when it appears; spread last, the props can replace
 * `role`.
 */
import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

export function ErrorText({ small = false, className, ...props }: ComponentProps<'p'> & { small?: boolean }) {
  return <p role="alert" className={cn('wrap-anywhere text-danger', small && 'text-sm', className)} {...props} />
}
