import { builtinsIn, parseVariables, renderSnippet } from '#core-model/snippets/snippet-template'
import { isWhollyShown } from './items.ts'
import type { Snippet } from '#core-model/snippets/snippets'

/** A snippet that can be inserted without further input. */
export interface ReadySnippet {
  name: string
  description: string
  line: string
  /** The words of its name, in lower case. */
  words: readonly string[]
}

type Source = Pick<Snippet, 'name' | 'description' | 'script' | 'kind'>

/** Leaves out snippets with placeholders, with their own target hosts, or with more than one line. */
export function readSnippets(snippets: readonly Source[]): ReadySnippet[] {
  return snippets.flatMap(({ name, description, script, kind = 'command' }) => {
    const text = script.trim()
    if (kind !== 'command' || text === '' || /[\r\n]/.test(text) || builtinsIn(text).length > 0) return []
    if (parseVariables(text).some((variable) => variable.default === undefined)) return []
    const line = renderSnippet(text, {})
    return isWhollyShown(line) ? { name, description, line, words: name.toLowerCase().split(/\s+/) } : []
  })
}

/** Finds snippets whose script, or any word of whose name, begins with the typed text. */
export function snippetsFor(snippets: readonly ReadySnippet[], typed: string, limit: number): ReadySnippet[] {
  const lower = typed.trim().toLowerCase()
  if (lower === '') return []
  const found: ReadySnippet[] = []
  for (const snippet of snippets) {
    if (found.length === limit) break
    if (snippet.line.startsWith(typed) || snippet.words.some((word) => word.startsWith(lower))) found.push(snippet)
  }
  return found
}
