import { Fragment } from 'react'

/** Lets a long host name or address wrap after a login or a dot rather than within a word or an IP address. */
export function DottedName({ children }: { children: string }) {
  return children.split(/(?<=@)|(?<=\.)(?=[^.]*[a-z])/i).map((part, index) => (
    <Fragment key={index}>
      {index > 0 && <wbr />}
      {part}
    </Fragment>
  ))
}
