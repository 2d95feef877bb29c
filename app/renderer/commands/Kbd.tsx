import { keyCaps } from './accelerators.ts'

export function Kbd({ accelerator, platform }: { accelerator: string; platform: string }) {
  return (
    <span className="inline-flex shrink-0 gap-0.5">
      {keyCaps(accelerator, platform).map((cap, at) => (
        <kbd
          key={at}
          className="inline-flex h-[1.125rem] min-w-[1.125rem] items-center justify-center rounded bg-current/10 px-1 font-sans text-[0.6875rem] font-medium text-muted"
        >
          {cap}
        </kbd>
      ))}
    </span>
  )
}
