/** Letters that are read from right to left, with the marks, digits and joiners among them. */
const RIGHT_TO_LEFT = /([\u0590-\u08ff\u200c-\u200d\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]+)/u

/** A command, whose signs stay in their order between Hebrew or Arabic words. In a sentence, these would move them. */
export function CodeText({ children }: { children: string }) {
  return <>{children.split(RIGHT_TO_LEFT).map((part, at) => (at % 2 === 0 ? part : <bdi key={at}>{part}</bdi>))}</>
}
