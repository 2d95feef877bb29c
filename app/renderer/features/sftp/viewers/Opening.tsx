import { Spinner } from '../../../kit/icons.tsx'

/** Shown after a delay, so that a file that opens quickly causes no flicker. */
export function Opening({ children }: { children: string }) {
  return (
    <output className="m-auto flex items-center gap-2 text-muted transition-opacity delay-200 starting:opacity-0">
      <Spinner />
      {children}
    </output>
  )
}
