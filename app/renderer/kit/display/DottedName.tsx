import { Fragment } from 'react'

/** Lets a long host name wrap after a dot rather than within a word. */
export function DottedName({ children }: { children: string }) {
  return children.split(/(?<=\.)/).map((part, index) => (
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {part}
    </Fragment>
  ))
}
