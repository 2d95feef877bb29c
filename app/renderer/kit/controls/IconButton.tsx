/*
 * Draws a square button for an icon, in the same variants as `Button`. An icon has no text to read
 * out, hence the required label.
 */
import type { ComponentProps } from 'react'
import { type ButtonVariant, buttonClass, buttonVariantClass } from './Button.tsx'
import { cn } from '../cn.ts'

export interface IconButtonProps extends ComponentProps<'button'> {
  /** Both the accessible name and the tooltip. */
  label: string
  variant?: ButtonVariant
  size?: 'sm' | 'md'
}

/**
 * The remaining props are spread last, so a caller can replace the defaults, such as `type` or
 * `title`; classes are joined instead.
 */
export function IconButton({ label, variant = 'text', size = 'md', className, ...props }: IconButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      className={cn(
        buttonClass,
        buttonVariantClass[variant],
        size === 'sm' ? 'preset:size-control-sm' : 'preset:size-control',
        'justify-center',
        className,
      )}
      {...props}
    />
  )
}
