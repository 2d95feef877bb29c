/** Kinds of values that are looked up on the host. */
export type Source = 'branch' | 'service' | 'container' | 'image' | 'user' | 'group' | 'variable'

/** The kind of value that fits. An array lists the words themselves; an empty one means free text. */
export type Takes = 'file' | 'folder' | 'command' | Source | readonly string[]

export interface OptionSpec {
  names: readonly string[]
  description: string
  /** Undefined for an option without a value. */
  takes?: Takes
}

/** What manual pages do not tell: the subcommands of a program, and the kinds of its arguments. */
export interface CommandSpec {
  description: string
  subcommands?: ReadonlyMap<string, CommandSpec>
  options?: readonly OptionSpec[]
  /** The first argument, and also the others unless `rest` is given. */
  args?: Takes
  rest?: Takes
  /** The arguments are themselves a command line, as with sudo. */
  wraps?: boolean
}

export type CommandSpecs = Readonly<Record<string, CommandSpec>>

export const TEXT: Takes = []

/** A Map, because "constructor" is a possible command name. */
export const specMap = (specs: CommandSpecs): ReadonlyMap<string, CommandSpec> => new Map(Object.entries(specs))

/** `names` has all spellings, separated by spaces. */
export const option = (names: string, description: string, takes?: Takes): OptionSpec => ({
  names: names.split(' '),
  description,
  ...(takes && { takes }),
})
