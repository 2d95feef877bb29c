import { Fragment } from 'react'

/** Where a host's name is too long for its line, it breaks after a dot rather than within a word. */
export function DottedName({ children }: { children: string }) {
  return children.split(/(?<=\.)/).map((part, index) => (
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {part}
    </Fragment>
  ))
}
