import type { Target } from './analysis.ts'
import { type CompletionItem, MAX_ITEMS, partOfWord } from './items.ts'

/**
 * The line after Tab, which never chooses: like a shell, it inserts what all completions of the word have in common, and
 * the whole of an only one. Null if the shell has to complete the word.
 */
export function lineAfterTab(line: string, target: Target, completions: readonly CompletionItem[]): string | null {
  const { start, typed, isHome } = target
  // Not all of them are here, so others may begin differently.
  if (completions.length === 0 || completions.length >= MAX_ITEMS) return null
  // Who presses Tab twice has not begun the next word.
  if (typed === '') return line

  const isPath = completions.some(({ kind }) => kind === 'path')
  const folder = isPath ? typed.slice(0, typed.lastIndexOf('/') + 1) : ''
  const name = typed.slice(folder.length)
  // Shells compare in the typed case. In a folder they also count the hidden files, until a name has been begun.
  const fitting = name === '' ? [] : completions.filter(({ label }) => label.startsWith(name))
  const [first, ...others] = fitting
  if (!first) return null
  if (others.length === 0) return first.line
  const common = others.reduce((text, { label }) => commonBeginning(text, label), first.label)
  return common === name ? line : line.slice(0, start) + partOfWord(folder + common, isHome)
}

function commonBeginning(one: string, other: string): string {
  const [characters, others] = [Array.from(one), Array.from(other)]
  const end = characters.findIndex((character, at) => character !== others[at])
  return end < 0 ? one : characters.slice(0, end).join('')
}
