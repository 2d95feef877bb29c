import { type CommandLine, readCommandLine, type Word } from './lexer.ts'
import { COMMANDS } from './specs/commands.ts'
import type { CommandSpec, OptionSpec, Takes } from './specs/spec.ts'

/** What the last word of a line can be completed to. */
export interface Target {
  /** Where the part to complete begins: in "--file=na", after the "=". */
  start: number
  typed: string
  /** Whether `typed` begins with the home folder's "~". */
  isHome: boolean
  /** The kind of value that fits. Null if it is unknown. */
  takes: Takes | null
  subcommands: ReadonlyMap<string, CommandSpec> | null
  options: OptionQuery | null
  /** The program whose argument is completed, without its folder. Empty when completing a command itself. */
  program: string
  /** The command that the word is for, with its subcommand. Empty when completing a command itself. */
  owner: string
}

export interface OptionQuery {
  known: readonly OptionSpec[]
  /** The manual pages that may describe the option, best first. */
  pages: string[]
}

const ASSIGNMENT = /^[A-Za-z_]\w*\+?=/
/** Shell keywords that are followed by a command, as in a loop on one line. */
const KEYWORD = /^(?:if|then|elif|else|while|until|do|!|\{)$/
export const PAGE_NAME = /^[A-Za-z0-9][\w.+-]{0,63}$/
const UNKNOWN: CommandSpec = { description: '', args: 'file' }

/** Null if there is nothing to complete. */
export function findTarget(line: string, command: CommandLine): Target | null {
  const { words, last, isRedirected, variableStart, comment } = command
  if (comment !== null) return null
  const target: Target = {
    start: last.start,
    typed: last.value,
    isHome: last.isHome,
    takes: null,
    subcommands: null,
    options: null,
    program: '',
    owner: '',
  }
  if (variableStart !== null)
    return { ...target, start: variableStart, typed: line.slice(variableStart + 1), isHome: false, takes: 'variable' }
  if (last.isExpanded) return null
  if (isRedirected) return { ...target, takes: 'file' }

  const place = placeAfter(words)
  if (!place) return ASSIGNMENT.test(last.value) ? null : { ...target, takes: 'command' }
  const { spec, program, pages, position, awaits, hasOptions } = place
  target.program = program
  target.owner = ownerOf(place, last.value)
  if (awaits) return { ...target, takes: awaits }
  if (hasOptions && last.value.startsWith('-')) {
    const equals = last.value.indexOf('=')
    if (equals < 0) return { ...target, options: { known: spec.options ?? [], pages } }
    const name = last.value.slice(0, equals)
    // A quote that was opened before the "=" would have to be closed after it.
    if (!line.startsWith(`${name}=`, last.start)) return null
    const takes = optionOf(spec, name)?.takes ?? 'file'
    return { ...target, start: last.start + equals + 1, typed: last.value.slice(equals + 1), takes }
  }
  if (spec.wraps) return ASSIGNMENT.test(last.value) ? null : { ...target, takes: 'command' }
  if (position === 0 && spec.subcommands) return { ...target, subcommands: spec.subcommands, takes: spec.args ?? null }
  const isFirst = position === 0 && hasOptions
  return { ...target, takes: (isFirst ? spec.args : (spec.rest ?? spec.args)) ?? null }
}

/** The first command of a line: after its variable assignments, but including wrappers such as sudo. */
export function firstCommand(words: readonly Word[]): Word | undefined {
  return words.find(({ value }) => !ASSIGNMENT.test(value))
}

interface Place {
  spec: CommandSpec
  program: string
  pages: string[]
  /** The number of arguments before the word. */
  position: number
  /** The kind of value that the option before the word expects. */
  awaits: Takes | undefined
  /** No "--" has ended the options. */
  hasOptions: boolean
}

/** The words of a simple command, each with what `Target` calls its owner. */
export function wordsWithOwners(command: string): { value: string; owner: string }[] {
  const { words, last } = readCommandLine(command)
  let place: Place | null = null
  return [...words, last].map((word) => {
    const owner = place ? ownerOf(place, word.value) : ''
    place = nextPlace(place, word)
    return { value: word.value, owner }
  })
}

function ownerOf({ spec, program, pages, awaits, hasOptions }: Place, word: string): string {
  const isCommand = spec.wraps && !awaits && !(hasOptions && word.startsWith('-'))
  return isCommand ? '' : (pages[0] ?? program)
}

/** Null if a command is expected here. */
const placeAfter = (words: readonly Word[]): Place | null => words.reduce(nextPlace, null)

function nextPlace(place: Place | null, { value, isExpanded }: Word): Place | null {
  if (!place) {
    if (ASSIGNMENT.test(value) || KEYWORD.test(value)) return null
    return placeIn(isExpanded ? '' : value.slice(value.lastIndexOf('/') + 1))
  }
  const { spec, program, position, awaits, hasOptions } = place
  if (awaits) return { ...place, awaits: undefined }
  if (hasOptions && value === '--') return { ...place, hasOptions: false }
  if (hasOptions && /^-./.test(value)) return { ...place, awaits: valueExpectedBy(spec, value) }
  if (spec.wraps) return ASSIGNMENT.test(value) ? place : placeIn(value.slice(value.lastIndexOf('/') + 1))
  if (position > 0 || !spec.subcommands) return { ...place, position: position + 1 }
  const subcommand = spec.subcommands.get(value)
  const page = `${place.pages[0]}-${value}`
  return {
    ...place,
    spec: subcommand ?? UNKNOWN,
    pages: PAGE_NAME.test(page) ? [page, program] : [program],
    position: subcommand ? 0 : 1,
  }
}

function placeIn(program: string): Place {
  const pages = PAGE_NAME.test(program) ? [program] : []
  return { spec: COMMANDS.get(program) ?? UNKNOWN, program, pages, position: 0, awaits: undefined, hasOptions: true }
}

const optionOf = (spec: CommandSpec, name: string): OptionSpec | undefined =>
  spec.options?.find(({ names }) => names.includes(name))

/** In "-xzf" the last letter may expect a value; "-n5" already has one. */
function valueExpectedBy(spec: CommandSpec, word: string): Takes | undefined {
  const option = optionOf(spec, word)
  if (option || !/^-\w{2,}$/.test(word)) return option?.takes
  for (let at = 1; at < word.length; at++) {
    const takes = optionOf(spec, `-${word[at]}`)?.takes
    if (takes) return at === word.length - 1 ? takes : undefined
  }
  return undefined
}
