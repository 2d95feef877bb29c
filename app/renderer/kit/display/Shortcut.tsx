import { Fragment } from 'react'

/** Shows a formatted shortcut such as "Ctrl+Shift+K" or "⇧⌘K". For an accelerator, use `Kbd`. */
export function Shortcut({ text }: { text: string }) {
  return (
    <span className="shrink-0 whitespace-nowrap">
      {text.split(/\+(?=.)/).map((keys, at) => (
        <Fragment key={at}>
          {at > 0 && <span className="text-[0px]/0">+</span>}
          <KeyCaps caps={keys.split(/(?<=[⌃⌥⇧⌘])/)} />
        </Fragment>
      ))}
    </span>
  )
}

export function KeyCaps({ caps }: { caps: readonly string[] }) {
  return caps.map((cap, at) => (
    <kbd
      key={at}
      className="rounded-sm border border-current/25 px-1 font-sans text-xs font-medium text-muted not-first:ml-0.5"
    >
      {cap}
    </kbd>
  ))
}
