// What a terminal's last line says: a shell's prompt, or a question that text meant for the shell would answer.

/** The word for a password in other languages. */
export const PASSWORD_WORDS =
  'passwort|kennwort|mot de passe|contrase[nñ]a|senha|wachtwoord|l[oö]senord|passord|adgangskode|salasana|jelsz[oóa]|parola|[sş]ifre|has[lł]o|heslo|парол[ья]?|パスワード|密[码碼]|口令|암호|비밀번호'
const PROMPT_WORD = new RegExp(
  `password|passphrase|passcode|pass phrase|\\bpin\\b|\\bsecret\\b|verification code|phrase secr[eè]te|パスフレーズ|暗証番号|${PASSWORD_WORDS}`,
  'iu',
)
const LOGIN_PROMPT = /(?:login|user(?: ?name)?) ?[:>]\s*$/i
/** Does not match "50%", at which a download may pause. */
const SHELL_PROMPT = /(?:[$#>❯›»➜]\s?|\D%|%\s)$/
/** String sequences may lack their end. They then end at the next line or sequence. */
const ESCAPE_SEQUENCE =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|[PX^_][^]*?(?:\x07|\x1b\\|$)|[ -/]*[0-Z\\-~])/g

/** Output may be one endless line, but prompts are shorter than this. */
const MAX_PROMPT = 1024
const MAX_SHELL_PROMPT = 200
/** How many characters at the end of the output are kept to find the last line. */
export const OUTPUT_TAIL = 512

/** The end of a terminal's output, for `lastLine`. */
export function outputTail(tail: string, text: string): string {
  return (tail + text.slice(-OUTPUT_TAIL)).slice(-OUTPUT_TAIL)
}

/** The last line of terminal output, as displayed on the screen. */
export function lastLine(text: string): string {
  const line = withoutSequences(text).split('\n').at(-1)!.replace(/\r$/, '')
  return line.slice(line.lastIndexOf('\r') + 1)
}

/** Whether a terminal with this last line is waiting for hidden input. */
export function isSecretPromptLine(line: string): boolean {
  const prompt = withoutMask(line.slice(-MAX_PROMPT)).trimEnd()
  return /[:：>?]$/.test(prompt.slice(-1)) && PROMPT_WORD.test(prompt.slice(0, -1))
}

/** Whether a password or a code would answer it. A line that ends in ">" may be a shell's prompt in a folder "passwords". */
export function asksForPassword(line: string): boolean {
  return /[:：]\s*$/.test(line) && isSecretPromptLine(line)
}

export function asksForLogin(line: string): boolean {
  return LOGIN_PROMPT.test(line)
}

export function isShellPrompt(line: string): boolean {
  return line.length <= MAX_SHELL_PROMPT && SHELL_PROMPT.test(line)
}

/** The output without the sequences that colour it, move the cursor or set a title. */
export function withoutSequences(output: string): string {
  return output.replace(ESCAPE_SEQUENCE, '')
}

/** Removes the characters that some programs print for each typed one. */
function withoutMask(line: string): string {
  let end = line.trimEnd().length
  while ('*•●'.includes(line.charAt(end - 1)) && end > 0) end--
  return line.slice(0, end)
}
