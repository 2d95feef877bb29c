import type { ComponentProps, MouseEvent } from 'react'
import { cn } from '../cn.ts'
import { Spinner } from '../icons.tsx'

export type ButtonVariant = keyof typeof buttonVariantClass

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: keyof typeof buttonSizeClass
  align?: keyof typeof ALIGN
  /** While its action runs, the button ignores clicks but keeps the focus, which a disabled button would lose. */
  busy?: boolean
}

export function Button(props: ButtonProps) {
  const { variant = 'secondary', size = 'md', align = 'center', busy, className, children, ...button } = props
  return (
    <button
      type="button"
      className={cn(buttonClass, buttonVariantClass[variant], buttonSizeClass[size], ALIGN[align], className)}
      {...button}
      {...(busy && BUSY)}
    >
      {busy && <Spinner className={SPINNER} />}
      {children}
    </button>
  )
}

/** Takes up space only after a delay, so that the button and its neighbours do not move during quick work. */
const SPINNER = 'size-3.5 transition-[width,margin,opacity] delay-200 starting:-mr-1.5 starting:w-0 starting:opacity-0'

const BUSY = {
  'aria-busy': true,
  'aria-disabled': true,
  disabled: false,
  onClick: (event: MouseEvent) => event.preventDefault(),
}

export const buttonClass =
  'shrink-0 items-center gap-1.5 rounded-md whitespace-nowrap preset:inline-flex preset:font-medium disabled:cursor-not-allowed disabled:opacity-50 aria-busy:cursor-progress'

const framed =
  'border border-button bg-raised shadow-control enabled:hover:bg-surface-hover enabled:active:border-muted'
const quiet = 'preset:text-text enabled:hover:bg-hover enabled:active:bg-pressed data-[state=open]:bg-pressed'

export const buttonVariantClass = {
  primary:
    'bg-primary text-on-primary shadow-control forced-colors:border enabled:hover:brightness-110 enabled:active:brightness-95',
  secondary: `${framed} preset:text-text`,
  text: quiet,
  ghost: quiet,
  danger:
    'bg-danger text-on-primary shadow-control forced-colors:border enabled:hover:brightness-110 enabled:active:brightness-95',
  /** Opens a confirmation whose button is `danger`. */
  caution: `${framed} text-danger`,
  link: 'text-primary underline-offset-2 enabled:hover:underline',
}

const buttonSizeClass = {
  sm: 'h-control-sm text-sm preset:px-2.5',
  md: 'h-control text-base preset:px-3',
  /** Its label is aligned with the surrounding text. */
  inline: '-mx-1.5 min-h-control-sm px-1.5',
}

const ALIGN = {
  center: 'justify-center',
  start: 'justify-start text-left',
  end: 'justify-end text-right',
  between: 'justify-between text-left',
}
