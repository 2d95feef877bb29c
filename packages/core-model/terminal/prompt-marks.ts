/** The number of the command (OSC) in which a shell marks what it prints. */
export const PROMPT_MARK = 133

/**
 * "A": the prompt follows; "B": the typed line; "C": the output of the command. "D": the command has ended; "E": the
 * command itself.
 */
const KINDS = ['A', 'B', 'C', 'D', 'E'] as const
export type PromptMarkKind = (typeof KINDS)[number]

/** Undefined for kinds that only some shells know. */
export function parsePromptMark(data: string): { kind: PromptMarkKind; rest: string } | undefined {
  const [name, ...rest] = data.split(';')
  const kind = KINDS.find((known) => known === name)
  return kind && { kind, rest: rest.join(';') }
}
