import type { ComponentProps } from 'react'

interface CardProps extends ComponentProps<'div'> {
  tone: 'warning' | 'danger'
  /** The position of the waypoint that the card points at, from 0 for the first to 1 for the last. */
  anchor?: number
}

export function Card({ tone, anchor, ...props }: CardProps) {
  const style: Record<`--${string}`, number | undefined> = { '--anchor': anchor }
  return (
    <div
      data-tone={tone}
      data-anchored={anchor !== undefined || undefined}
      style={style}
      className="connect-card"
      {...props}
    />
  )
}
