/*
 * Parses macro scripts into steps that type text, wait for output, type a saved secret or pause.
 * Each line is read on its own and becomes either a step or a problem with its line number, so one
 * pass reports the bad lines together. The only context a line gets is whether the last accepted
 * step was a wait, which a secret requires. Patterns are compiled during parsing to find errors
 * early, and `waitRegex` compiles them again when a step is used.
 */
import { compileLinearRegex, literalRegex, type LinearRegex, type LinearRegexResult } from '../text/linear-regex.ts'
import type { LinearRegexProblem } from '../text/linear-regex-syntax.ts'

export const MACRO_MAX_STEPS = 200
const MACRO_DEFAULT_TIMEOUT_S = 30
export const MACRO_MAX_TIMEOUT_S = 3600
export const MACRO_MAX_PAUSE_MS = 600_000
/** The longest text of a single `send`. */
export const MACRO_MAX_SEND = 4096

export type MacroWait = {
  op: 'wait'
  line: number
  pattern: string
  regex: boolean
  ignoreCase: boolean
  timeoutS: number
}
/** `line` is counted from 1. */
export type MacroStep =
  | { op: 'send'; line: number; text: string }
  | MacroWait
  /** Types the secret that is saved under this label. */
  | { op: 'secret'; line: number; kind: 'identity' | 'key' | 'host'; name: string }
  | { op: 'pause'; line: number; ms: number }

/**
 * Only `wait-pattern` says more than its code: `regex` tells why the pattern was refused.
 */
export type MacroProblem =
  | {
      line: number
      code:
        | 'secret-syntax'
        | 'secret-not-after-wait'
        | 'send-too-long'
        | 'wait-syntax'
        | 'wait-timeout'
        | 'wait-variable'
        | 'pause-syntax'
        | 'unknown-step'
        | 'no-steps'
        | 'too-many-steps'
    }
  | { line: number; code: 'wait-pattern'; regex: LinearRegexProblem }

/**
 * A backslash takes the next character with it, so `\"` does not end the quoted text.
 */
const QUOTED = String.raw`"((?:[^"\\]|\\.)*)"`
const TIMEOUT = String.raw`(?:\s+(\d{1,5})s)?`
const WAIT_LITERAL = new RegExp(String.raw`^wait for ${QUOTED}${TIMEOUT}\s*$`)
const WAIT_REGEX = new RegExp(String.raw`^wait for /(.*)/(i?)${TIMEOUT}\s*$`)
const SECRET = new RegExp(String.raw`^send secret (identity|key|host) ${QUOTED}\s*$`)
const PAUSE = /^pause (\d{1,7})\s*(ms|s)\s*$/

/** Parses a macro script with one step per line. A script with problems is not run. */
export function parseMacro(script: string): { steps: MacroStep[]; problems: MacroProblem[] } {
  const steps: MacroStep[] = []
  const problems: MacroProblem[] = []
  for (const [index, text] of script.split(/\r?\n/).entries()) {
    const line = index + 1
    const words = text.trimStart()
    if (words === '' || words.startsWith('#')) continue
    // Blank lines, comments and refused lines add no step, so they may stand between a wait and
    // its secret.
    const parsed = parseStep(words, line, steps.at(-1)?.op === 'wait')
    if ('op' in parsed) steps.push(parsed)
    else problems.push(parsed)
  }
  // A script with only bad lines already has problems and is not called empty as well.
  if (steps.length === 0 && problems.length === 0) problems.push({ line: 1, code: 'no-steps' })
  // Index 200 is the 201st step, the first one above the limit. It is reported once, however many
  // follow.
  const excess = steps[MACRO_MAX_STEPS]
  if (excess) problems.push({ line: excess.line, code: 'too-many-steps' })
  return { steps, problems }
}

/** The compiled pattern of a step that `parseMacro` has accepted. */
export function waitRegex(step: MacroWait): LinearRegex {
  const result = compileWait(step)
  if (!result.ok) throw new Error(`wait pattern does not compile: ${result.problem}`)
  return result.regex
}

function parseStep(text: string, line: number, isAfterWait: boolean): MacroStep | MacroProblem {
  // Must come before the check for `send`, which would type the words as text. `send secretly`
  // does not match here and is typed.
  if (/^send secret(?: |$)/.test(text)) return parseSecret(text, line, isAfterWait)
  if (/^send(?: |$)/.test(text)) {
    // Removes one space only, so `send   ls` types two spaces before `ls`. A bare `send` gives an
    // empty text.
    const typed = text.slice('send '.length)
    return typed.length > MACRO_MAX_SEND ? { line, code: 'send-too-long' } : { op: 'send', line, text: typed }
  }
  if (text.startsWith('wait')) return parseWait(text, line)
  if (text.startsWith('pause')) {
    const [, number, unit] = PAUSE.exec(text) ?? []
    // Without a match this is NaN, and the comparison below is then false. Bad syntax and a pause
    // that is too long, such as `601s` = 601,000 ms, therefore get the same code.
    const ms = Number(number) * (unit === 's' ? 1000 : 1)
    return ms <= MACRO_MAX_PAUSE_MS ? { op: 'pause', line, ms } : { line, code: 'pause-syntax' }
  }
  return { line, code: 'unknown-step' }
}

function parseSecret(text: string, line: number, isAfterWait: boolean): MacroStep | MacroProblem {
  const [, kind, quoted = ''] = SECRET.exec(text) ?? []
  const name = unquote(quoted)
  if ((kind !== 'identity' && kind !== 'key' && kind !== 'host') || name.trim() === '')
    return { line, code: 'secret-syntax' }
  // Checked last, so a malformed secret line is reported for its syntax first.
  return isAfterWait ? { op: 'secret', line, kind, name } : { line, code: 'secret-not-after-wait' }
}

function parseWait(text: string, line: number): MacroStep | MacroProblem {
  const literal = WAIT_LITERAL.exec(text)
  // The pattern runs to the last slash that still leaves a valid ending: `/a/b/i` gives the
  // pattern `a/b` and the flag `i`.
  const regex = literal ? null : WAIT_REGEX.exec(text)
  const pattern = literal ? unquote(literal[1]!) : regex?.[1]
  if (pattern === undefined) return { line, code: 'wait-syntax' }
  // The time is group 2 after quoted text but group 3 after a regex, where the flag is group 2.
  const timeoutS = Number(literal?.[2] ?? regex?.[3] ?? MACRO_DEFAULT_TIMEOUT_S)
  if (timeoutS < 1 || timeoutS > MACRO_MAX_TIMEOUT_S) return { line, code: 'wait-timeout' }
  if (pattern.includes('{{')) return { line, code: 'wait-variable' }
  const step: MacroWait = { op: 'wait', line, pattern, regex: regex !== null, ignoreCase: regex?.[2] === 'i', timeoutS }
  const compiled = compileWait(step)
  return compiled.ok ? step : { line, code: 'wait-pattern', regex: compiled.problem }
}

/**
 * Quoted text always matches with its exact case, as only the regex form has a flag.
 */
function compileWait({ pattern, regex, ignoreCase }: MacroWait): LinearRegexResult {
  return regex ? compileLinearRegex(pattern, { ignoreCase }) : literalRegex(pattern)
}

function unquote(quoted: string): string {
  // Works in one pass from the left, so an escaped backslash does not escape the character after
  // it.
  return quoted.replace(/\\(.)/g, '$1')
}
