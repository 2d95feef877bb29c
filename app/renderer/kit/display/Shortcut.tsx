import { Fragment } from 'react'

const MAC_MODIFIER = /^[⌃⌥⇧⌘]$/

/** Shows a formatted shortcut such as "Ctrl+Shift+K" or "⇧⌘K". For an accelerator, use `Kbd`. */
export function Shortcut({ text }: { text: string }) {
  return (
    <span className="shrink-0 whitespace-nowrap">
      <KeyCaps caps={text.split(/\+(?=.)|(?<=[⌃⌥⇧⌘])/)} />
    </span>
  )
}

/** The plus signs between the keys are only for screen readers. */
export function KeyCaps({ caps }: { caps: readonly string[] }) {
  return caps.map((cap, at) => (
    <Fragment key={at}>
      {at > 0 && !MAC_MODIFIER.test(caps[at - 1]!) && <span className="text-[0px]/0">+</span>}
      <kbd className="rounded-sm border border-current/25 px-1 font-sans text-xs font-medium text-muted not-first:ml-0.5">
        {cap}
      </kbd>
    </Fragment>
  ))
}
