import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'

export type ButtonVariant = keyof typeof buttonVariantClass

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: keyof typeof buttonSizeClass
  align?: keyof typeof ALIGN
}

export function Button({ variant = 'secondary', size = 'md', align = 'center', className, ...props }: ButtonProps) {
  return (
    <button
      type="button"
      className={cn(buttonClass, buttonVariantClass[variant], buttonSizeClass[size], ALIGN[align], className)}
      {...props}
    />
  )
}

export const buttonClass =
  'shrink-0 items-center gap-1.5 rounded-md whitespace-nowrap preset:inline-flex preset:font-medium disabled:cursor-not-allowed disabled:opacity-50'

const quiet = 'preset:text-text enabled:hover:bg-hover enabled:active:bg-pressed data-[state=open]:bg-pressed'

export const buttonVariantClass = {
  primary: 'bg-primary text-on-primary shadow-control enabled:hover:brightness-110 enabled:active:brightness-95',
  secondary:
    'border border-control bg-raised shadow-control preset:text-text enabled:hover:bg-surface-alt enabled:active:border-border',
  text: quiet,
  ghost: quiet,
  // Red on this tint would be too faint to read in the light scheme, so the label keeps the text colour.
  danger:
    'border border-danger/60 bg-danger-surface text-text enabled:hover:border-danger enabled:active:brightness-95',
  link: 'text-primary underline-offset-2 enabled:hover:underline',
}

export const buttonSizeClass = {
  sm: 'h-control-sm px-2.5 text-sm',
  md: 'h-control px-3 text-base',
  /** Its label lines up with the text around it. */
  inline: '-mx-1.5 min-h-control-sm px-1.5',
}

const ALIGN = {
  center: 'justify-center',
  start: 'justify-start text-left',
  end: 'justify-end text-right',
  between: 'justify-between text-left',
}
