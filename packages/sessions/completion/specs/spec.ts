/** Found out on the host. */
export type Source = 'branch' | 'service' | 'container' | 'image' | 'user' | 'group' | 'variable'

/** What fits as a value. A list holds the words themselves; an empty one stands for free text. */
export type Takes = 'file' | 'folder' | 'command' | Source | readonly string[]

export interface OptionSpec {
  names: readonly string[]
  description: string
  /** Absent for one without a value. */
  takes?: Takes
}

/** What a manual page does not say: the subcommands of a program, and what fits as its arguments. */
export interface CommandSpec {
  description: string
  subcommands?: ReadonlyMap<string, CommandSpec>
  options?: readonly OptionSpec[]
  /** The first argument, and the others too unless `rest` says more. */
  args?: Takes
  rest?: Takes
  /** Its arguments are a command line of their own. */
  wraps?: boolean
}

export type CommandSpecs = Readonly<Record<string, CommandSpec>>

export const TEXT: Takes = []

/** A map, since "constructor" is a fine name for a command. */
export const specMap = (specs: CommandSpecs): ReadonlyMap<string, CommandSpec> => new Map(Object.entries(specs))

/** The names as they are typed, with a blank between them. */
export const option = (names: string, description: string, takes?: Takes): OptionSpec => ({
  names: names.split(' '),
  description,
  ...(takes && { takes }),
})
