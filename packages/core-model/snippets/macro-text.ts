/*
 * Turns the codes of macro problems and failures into sentences for a person. A lookup table picks
 * the key of a text, and the caller's translate function gets that key with the values for its
 * placeholders. Both tables are searched first by the code joined with a finer reason and then by
 * the code alone, so a reason without its own entry still gets the general text. A code without
 * any entry gives undefined, which leaves the fallback to the caller.
 */
import type { AnyError } from '../error-text.ts'
import { LINEAR_REGEX_MAX_PATTERN } from '../text/linear-regex.ts'
import { MACRO_MAX_PAUSE_MS, MACRO_MAX_SEND, MACRO_MAX_STEPS, MACRO_MAX_TIMEOUT_S } from './macro.ts'
import { nestTexts, type TextTree } from '../i18n/text-tree.ts'

/** The English texts about macros. They are the source for translations, and shown if a translation is missing. */
export const MACRO_TEXT = {
  kind: 'Macro',
  run: 'Run macro',
  steps: 'Steps',
  hint: 'A macro runs its steps in one terminal: it types, waits for what the host prints, and answers a password prompt with a secret saved in this vault. It cannot be pasted, run in all tabs or on several hosts.',
  'syntax.title': 'One step per line',
  'syntax.send': '`send <text>` types the text and Enter (variables and built-ins as in a snippet)',
  'syntax.wait':
    '`wait for "text" 30s` or `wait for /pattern/i 30s` waits until the output shows it (30 s if no time is given)',
  'syntax.secret':
    "`send secret identity \"Name\"` types that identity's saved password (`key`: a key's passphrase, `host`: a host's password), only right after a wait for its prompt, and only in a terminal to that host (or through it), or one that logs in with that identity or key",
  'syntax.pause': '`pause 500ms` or `pause 2s` waits; a line starting with `#` is a comment',
  'bar.label': 'Macro {{name}}',
  'bar.step': 'Step {{n}} of {{count}}',
  'bar.running': 'Typing…',
  'bar.waiting': 'Waiting for “{{pattern}}”…',
  'bar.pausing': 'Pausing…',
  'bar.done': 'Macro {{name}} finished',
  'bar.failed': 'Macro {{name}} stopped',
  'bar.held': 'Macro {{name}} was paused by the lock',
  'bar.continue': 'Continue',
  'bar.cancel': 'Cancel macro',
  'bar.dismiss': 'Close',
  'bar.alreadyRunning': 'A macro is already running in this terminal: cancel it first',
  'problem.noSteps': 'The macro has no steps yet: add a send or a wait line',
  'problem.tooManySteps': 'Line {{line}}: a macro has at most {{max}} steps',
  'problem.unknownStep': 'Line {{line}}: start a step with send, wait for, send secret or pause',
  'problem.sendTooLong': 'Line {{line}}: the text to send is too long (at most {{max}} characters)',
  'problem.waitSyntax':
    'Line {{line}}: write wait for "text" or wait for /pattern/, then a time such as 30s if you want one',
  'problem.waitTimeout': 'Line {{line}}: a wait lasts from 1 to {{max}} seconds',
  'problem.waitVariable': 'Line {{line}}: variables are filled in only in what is sent, not in what is waited for',
  'problem.patternEmpty': 'Line {{line}}: the pattern matches any output at all, so it would not wait',
  'problem.patternTooLong': 'Line {{line}}: the pattern is too long (at most {{max}} characters)',
  'problem.patternInvalid': 'Line {{line}}: the pattern is not valid',
  'problem.patternUnsupported':
    'Line {{line}}: the pattern uses something a wait does not support (back-references, look-around or \\b)',
  'problem.patternTooComplex': 'Line {{line}}: the pattern repeats too much',
  'problem.secretSyntax': 'Line {{line}}: write send secret identity "Name" (or key, or host)',
  'problem.secretNotAfterWait': 'Line {{line}}: a secret is typed only right after a wait for its prompt',
  'problem.pauseSyntax': 'Line {{line}}: write pause 500ms or pause 2s (at most {{max}} minutes)',
  'failed.timeout': 'Line {{line}}: “{{pattern}}” did not appear within {{seconds}} s',
  'failed.closed': 'The session ended at line {{line}}',
  'failed.notAtPrompt':
    'Line {{line}}: nothing was typed, because the terminal was not at an empty prompt (a program is running, or a line has been started)',
  'failed.notForThisPrompt':
    "Line {{line}}: “{{name}}” ({{kind}}) was not typed, because the prompt does not show that this terminal's own machine is asking for it",
  'failed.notSecretPrompt':
    'Line {{line}}: the terminal was not asking for a password on the line the wait found (a prompt that ends in “:”), so the secret was not typed',
  'failed.secretRefused':
    'Line {{line}}: the host asked for a password again right after the secret, so it was not accepted: the macro stopped and typed nothing more',
  'failed.secretUnanswered':
    'Line {{line}}: the host did not answer after the secret was typed, so the macro stopped and typed nothing more',
  'failed.notForThisSession':
    'Line {{line}}: “{{name}}” ({{kind}}) is not for this terminal: a secret is typed only into a terminal to its own host, through it, or one that logs in with it',
  'failed.tooComplex':
    'Line {{line}}: “{{pattern}}” took too much work for what the host printed: write a simpler pattern (a class such as [a-z] instead of many alternatives)',
  'failed.internal': 'The macro stopped: its secret could not be read (the app may have been locked)',
  'failed.secretMissing': 'Line {{line}}: nothing in this vault is called “{{name}}” ({{kind}})',
  'failed.secretAmbiguous': 'Line {{line}}: more than one {{kind}} in this vault is called “{{name}}”',
  'failed.secretEmpty': 'Line {{line}}: “{{name}}” ({{kind}}) has no saved secret',
  'failed.secretLineBreak': 'Line {{line}}: the secret of “{{name}}” ({{kind}}) has a line break, so it was not typed',
  'failed.render': 'Line {{line}}: {{message}}',
  'failed.invalid': 'Line {{line}} cannot be run: open the macro and fix it',
  'secretKind.identity': 'identity',
  'secretKind.key': 'key',
  'secretKind.host': 'host',
} as const
/**
 * Taken from the table itself, so a lookup table that names a text which does not exist fails to
 * compile.
 */
type MacroTextKey = keyof typeof MACRO_TEXT

/**
 * Supplied by the caller, which decides the language. Names in `parameters` must match the `{{…}}`
 * placeholders in the texts.
 */
export type TranslateMacroText = (key: MacroTextKey, parameters?: Record<string, string | number>) => string

/**
 * What is known about a stopped macro. `code` and `reason` choose the text, and the other fields
 * only fill its placeholders. Everything except `code` may be missing, because the kinds of
 * failure carry different details.
 */
export interface MacroFailure {
  code: string
  /**
   * If missing, the line of the first entry in `problems` is used.
   */
  line?: number
  /**
   * What the macro was waiting for, as shown in the texts for `timeout` and `too-complex`.
   */
  pattern?: string
  seconds?: number
  /**
   * Not shown as it stands: it selects one of the `secretKind` texts, so the word can be
   * translated.
   */
  kind?: 'identity' | 'key' | 'host'
  name?: string
  /**
   * Refines `code`. For example, `secret-unavailable` with `ambiguous` says that several entries
   * share the name, and with a reason that is not in the table it says that nothing has that name.
   */
  reason?: string
  /**
   * Shown only by the text for `render`, after the caller's `errorText` has put it into words.
   */
  error?: AnyError
  /**
   * Only the first one is used, and only for its line number.
   */
  problems?: readonly { line: number }[]
}

/** The text for each problem, with the limit that it mentions. */
const PROBLEMS = new Map<string, readonly [key: MacroTextKey, max?: number]>([
  ['no-steps', ['problem.noSteps']],
  ['too-many-steps', ['problem.tooManySteps', MACRO_MAX_STEPS]],
  ['unknown-step', ['problem.unknownStep']],
  ['send-too-long', ['problem.sendTooLong', MACRO_MAX_SEND]],
  ['wait-syntax', ['problem.waitSyntax']],
  ['wait-timeout', ['problem.waitTimeout', MACRO_MAX_TIMEOUT_S]],
  ['wait-variable', ['problem.waitVariable']],
  ['wait-pattern', ['problem.patternInvalid']],
  ['wait-pattern empty', ['problem.patternEmpty']],
  ['wait-pattern too-long', ['problem.patternTooLong', LINEAR_REGEX_MAX_PATTERN]],
  ['wait-pattern unsupported', ['problem.patternUnsupported']],
  ['wait-pattern too-complex', ['problem.patternTooComplex']],
  ['secret-syntax', ['problem.secretSyntax']],
  ['secret-not-after-wait', ['problem.secretNotAfterWait']],
  ['pause-syntax', ['problem.pauseSyntax', MACRO_MAX_PAUSE_MS / 60_000]],
])

/**
 * The text key for each failure code, or for a code and a reason joined by one space. It is a Map
 * because codes arrive as arbitrary strings, and a plain object would also find inherited names
 * such as `constructor`.
 */
const FAILURES = new Map<string, MacroTextKey>([
  ['timeout', 'failed.timeout'],
  ['closed', 'failed.closed'],
  ['not-at-prompt', 'failed.notAtPrompt'],
  ['not-secret-prompt', 'failed.notSecretPrompt'],
  ['secret-not-for-this-prompt', 'failed.notForThisPrompt'],
  ['secret-refused', 'failed.secretRefused'],
  ['secret-unanswered', 'failed.secretUnanswered'],
  ['secret-unavailable', 'failed.secretMissing'],
  ['secret-unavailable ambiguous', 'failed.secretAmbiguous'],
  ['secret-unavailable empty', 'failed.secretEmpty'],
  ['secret-unavailable line-break', 'failed.secretLineBreak'],
  ['secret-not-for-this-session', 'failed.notForThisSession'],
  ['too-complex', 'failed.tooComplex'],
  ['render', 'failed.render'],
  ['invalid', 'failed.invalid'],
  ['internal', 'failed.internal'],
])

/**
 * Gives the same texts as a tree. The functions below use the flat, dotted keys instead.
 */
export function macroTextBundle(): TextTree {
  return nestTexts(MACRO_TEXT)
}

/** Describes the problem with a line of a macro. Undefined if the code has no text. */
export function macroProblemText(
  { line, code, regex }: { line: number; code: string; regex?: string },
  translate: TranslateMacroText,
): string | undefined {
  // Without `regex` the first lookup searches for a key such as `pause-syntax undefined`, which
  // does not exist, so the code alone decides. For `wait-pattern` with `too-long` the first lookup
  // succeeds and brings the pattern limit as `max`. The empty array leaves `key` undefined for an
  // unknown code. The default 0 is not seen by anyone, as the texts that mention `{{max}}` have a
  // limit in the table.
  const [key, max = 0] = PROBLEMS.get(`${code} ${regex}`) ?? PROBLEMS.get(code) ?? []
  // One set of parameters serves all the texts, and each uses only the placeholders it contains.
  // For `pause-syntax` the limit is already in minutes: 600,000 ms / 60,000 = 10.
  return key && translate(key, { line, max })
}

/** Describes why a macro stopped. Undefined if the code has no text. */
export function macroFailureText(
  failure: MacroFailure,
  translate: TranslateMacroText,
  errorText: (error: AnyError) => string,
): string | undefined {
  // The defaults give `translate` a value for each placeholder, so a failure with few details
  // still reads as a sentence. A secret failure without a kind is described as one about an
  // identity.
  const { code, reason, pattern = '', seconds = 0, kind = 'identity', name = '', error } = failure
  // `errorText` is called only when there is an error to describe.
  const message = error ? errorText(error) : ''
  // A failure with the code `invalid` may have no line of its own: `{ code: 'invalid', problems:
  // [{ line: 7 }] }` gives 7. If there are no problems either, the line is 0.
  const line = failure.line ?? failure.problems?.[0]?.line ?? 0
  const key = FAILURES.get(`${code} ${reason}`) ?? FAILURES.get(code)
  // The kind is translated first and then inserted into the sentence, so both are in the same
  // language. For an unknown code neither call is made.
  return key && translate(key, { line, pattern, seconds, name, message, kind: translate(`secretKind.${kind}`) })
}
