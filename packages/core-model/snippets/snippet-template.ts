import { errorWithText } from '../error-text.ts'
import { internalError } from '../errors.ts'
import type { Host } from '../hosts/hosts.ts'
import { resolveOs } from '../hosts/os-catalogue.ts'
import { ShellQuoteState, isSafeUnquoted, shellWord } from '../text/shell-quoting.ts'
import { hasUnsafeChars } from '../text/unsafe-text.ts'
import { readerOfValue, VALUE } from './read-again.ts'

/** Variables that are filled in from the target host, and never asked for. A script writes them with a leading "$". */
const SNIPPET_BUILTINS = ['HOST', 'USER', 'PORT', 'NAME'] as const
export type SnippetBuiltin = (typeof SNIPPET_BUILTINS)[number]

const NON_POSIX_OS = ['routeros', 'cisco', 'cisco-ios', 'cisco-nxos', 'junos', 'arista-eos', 'fortios', 'network']
/** Matches a reference up to its closing braces, or up to its default value. */
const VAR_RE = /\{\{\s*(\$?[A-Za-z_][A-Za-z0-9_.-]*)\s*(?::|(?=\}\}))/y
const DEFAULT_END = /\}\}|[\n\r\u2028\u2029]/g

export interface SnippetVariable {
  name: string
  default?: string
}
type SnippetToken = { kind: 'text'; text: string } | ({ kind: 'var' } & SnippetVariable)

/** Null until it was determined through a connection. */
export type LoginShell = 'posix' | 'fish' | null

/** Empty for a terminal without a host. */
export interface SnippetBuiltins extends Partial<Record<SnippetBuiltin, string>> {
  /** Whether the host runs Windows or is a network device, whatever its shell is called. */
  osOther?: boolean
  shell?: 'posix' | 'fish' | 'other'
}

function tokenize(script: string): SnippetToken[] {
  const tokens: SnippetToken[] = []
  let text = ''
  let end = -1
  for (let at = 0; at < script.length;) {
    VAR_RE.lastIndex = at
    const [head = '', name] = VAR_RE.exec(script) ?? []
    const from = at + head.length
    // Searched once for all references before this position, because a line may have thousands that are never closed.
    if (name && end < from) {
      DEFAULT_END.lastIndex = from
      end = DEFAULT_END.exec(script)?.index ?? script.length
    }
    if (name && script.startsWith('}}', end)) {
      if (text) tokens.push({ kind: 'text', text })
      tokens.push({ kind: 'var', name, ...(head.endsWith(':') && { default: script.slice(from, end) }) })
      text = ''
      at = end + 2
    } else if (script.startsWith('\\{{', at)) {
      text += '{{'
      at += 3
    } else text += script[at++]
  }
  return text ? [...tokens, { kind: 'text', text }] : tokens
}

/** The variables that a script asks the person for. If a name has several defaults, the first one is used. */
export function parseVariables(script: string): SnippetVariable[] {
  const variables = new Map<string, SnippetVariable>()
  for (const { kind: _kind, ...variable } of referencesIn(script))
    if (!variable.name.startsWith('$') && variables.get(variable.name)?.default === undefined)
      variables.set(variable.name, variable)
  return [...variables.values()]
}

export function builtinsIn(script: string): SnippetBuiltin[] {
  return [...new Set(referencesIn(script).flatMap(({ name }) => builtinOf(name) ?? []))]
}

export function snippetNeedsRender(script: string): boolean {
  return parseVariables(script).length > 0 || builtinsIn(script).length > 0
}

function validateSnippetValue(value: string): string | undefined {
  return /[\r\n]/.test(value) ? 'forms:errors.snippetValueNewline' : undefined
}

export function snippetBuiltins(
  host: Host,
  username: string | null | undefined,
  port: number | null | undefined,
  login: LoginShell = null,
): SnippetBuiltins {
  const os = resolveOs(host)
  const osOther = os !== null && (os.family === 'windows' || NON_POSIX_OS.includes(os.id))
  return withLoginShell(
    { HOST: host.address, NAME: host.label, PORT: String(port ?? 22), ...(username && { USER: username }), osOther },
    login,
  )
}

export function withLoginShell(builtins: SnippetBuiltins, login: LoginShell): SnippetBuiltins {
  return { ...builtins, shell: login && !builtins.osOther ? login : 'other' }
}

/**
 * Fills in a script. Values that the person typed are inserted unchanged. Values from a host, which somebody else may
 * have written, are inserted as a single quoted word or not at all, and with `quotesValues` the given ones as well.
 * `interactive` means that the text is typed into a terminal, where fish may be running whatever the login shell is.
 */
export function renderSnippet(
  script: string,
  values: Readonly<Record<string, string>>,
  builtins: SnippetBuiltins = {},
  { interactive = false, quotesValues = false } = {},
): string {
  requireBuiltins(script, builtins)
  const userValues = userValuesOf(script, values)
  const isFish = interactive || builtins.shell === 'fish'
  const quoting = new ShellQuoteState(isFish)
  /** The result with a mark for each quoted word. */
  let outline = ''
  const quoted: Data[] = []

  const render = (token: SnippetToken): string => {
    const data = dataFor(token, builtins, quotesValues ? values : {})
    if (data) {
      const isPlain = data.value === '' || isSafeUnquoted(data.value)
      if (!isPlain) quoted.push(data)
      outline += isPlain ? data.value : VALUE
      return insertWord(data, quoting)
    }
    const text = token.kind === 'text' ? token.text : (userValues.get(token.name) ?? written(token))
    quoting.feed(text)
    outline += text
    return text
  }
  const rendered = tokenize(script).map(render).join('')
  const words = quoted.map(({ value }) => value)
  const command = quoted.length > 0 && readerOfValue(outline, words, isFish)
  if (command) {
    const names = [...new Set(quoted.map(({ name }) => name))]
    throw errorWithText('VALIDATION_reader', { names, host: hostOf(builtins), command })
  }
  return rendered
}

/** For the person to read before a run. Variables that differ between hosts stand as they are written. */
export function filledSnippet(script: string, values: Readonly<Record<string, string>>): string {
  const given = new Map(Object.entries(values))
  const defaults = new Map(parseVariables(script).map((variable) => [variable.name, variable.default]))
  const textOf = (token: SnippetToken): string => {
    if (token.kind === 'text') return token.text
    return given.get(token.name) ?? defaults.get(token.name) ?? written(token)
  }
  return tokenize(script).map(textOf).join('')
}

function requireBuiltins(script: string, builtins: SnippetBuiltins): void {
  const missing = referencesIn(script).filter((reference) => {
    const builtin = builtinOf(reference.name)
    return builtin && (builtins[builtin] ?? reference.default) === undefined
  })
  const names = [...new Set(missing.map(({ name }) => name))]
  if (names.length === 0) return
  const list = names.map((name) => written({ name })).join(', ')
  throw internalError('SNIPPET_VAR_MISSING', `This snippet needs a host for ${list}`, { names })
}

function userValuesOf(script: string, values: Readonly<Record<string, string>>): Map<string, string> {
  const given = new Map(Object.entries(values))
  const found = new Map<string, string>()
  const names: string[] = []
  for (const variable of parseVariables(script)) {
    const value = given.get(variable.name) ?? variable.default
    if (value === undefined) names.push(variable.name)
    else found.set(variable.name, value)
  }
  if (names.length > 0) throw errorWithText('SNIPPET_VAR_MISSING', { names })

  const broken = [...found].flatMap(([name, value]) => (validateSnippetValue(value) ? name : []))
  if (broken.length > 0) throw errorWithText('VALIDATION_snippetLines', { names: broken })
  return found
}

/** A value that must not become more than a word. */
interface Data {
  name: string
  value: string
  host: string
  /** Whether the shell is known to read a quoted word as we write it. */
  isQuotable: boolean
}

function dataFor(
  token: SnippetToken,
  builtins: SnippetBuiltins,
  given: Readonly<Record<string, string>>,
): Data | undefined {
  if (token.kind === 'text') return undefined
  const { name } = token
  const host = hostOf(builtins)
  const hasKnownShell = builtins.shell === 'posix' || builtins.shell === 'fish'
  const builtin = builtinOf(name)
  if (!builtin) {
    const value = Object.hasOwn(given, name) ? given[name] : undefined
    return value === undefined ? undefined : { name, value, host, isQuotable: hasKnownShell }
  }
  const value = builtins[builtin] ?? token.default ?? ''
  if (hasUnsafeChars(value)) throw errorWithText('VALIDATION_control', { names: [name], host })
  return { name, value, host, isQuotable: builtins[builtin] === undefined || hasKnownShell }
}

function insertWord({ name, value, host, isQuotable }: Data, quoting: ShellQuoteState): string {
  if (!isSafeUnquoted(value) && !isQuotable) throw errorWithText('VALIDATION_shell', { names: [name], host })
  const text = isSafeUnquoted(value) ? value : quoting.place(shellWord(value))
  if (text === null) throw errorWithText('VALIDATION_place', { names: [name], host })
  quoting.inserted()
  return text
}

/** A local terminal has no name. */
const hostOf = ({ NAME = 'localhost' }: SnippetBuiltins): string => NAME

const referencesIn = (script: string) => tokenize(script).filter((token) => token.kind === 'var')

const builtinOf = (name: string) => SNIPPET_BUILTINS.find((builtin) => name === `$${builtin}`)

const written = ({ name, default: fallback }: SnippetVariable): string =>
  fallback === undefined ? `{{${name}}}` : `{{${name}:${fallback}}}`
