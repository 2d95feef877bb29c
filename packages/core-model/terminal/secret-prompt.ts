const PROMPT_WORD =
  /password|passphrase|passcode|pass phrase|\bpin\b|\bsecret\b|passwort|kennwort|mot de passe|phrase secr[eè]te|contrase[nñ]a|senha|wachtwoord|l[oö]senord|passord|adgangskode|has[lł]o|heslo|парол|パスワード|パスフレーズ|暗証番号|密[码碼]|口令|암호|비밀번호/iu

/** Output may be one endless line, but prompts are shorter than this. */
const MAX_PROMPT = 1024

/** Whether a terminal with this last line is waiting for hidden input. */
export function isSecretPromptLine(line: string): boolean {
  const prompt = withoutMask(line.slice(-MAX_PROMPT)).trimEnd()
  return /[:：>?]$/.test(prompt.slice(-1)) && PROMPT_WORD.test(prompt.slice(0, -1))
}

/** The last line of terminal output, as displayed on the screen. */
export function lastLine(text: string): string {
  const line = text.replace(ESCAPE_SEQUENCE, '').split('\n').at(-1)!.replace(/\r$/, '')
  return line.slice(line.lastIndexOf('\r') + 1)
}

/** String sequences may lack their end. They then end at the next line or sequence. */
const ESCAPE_SEQUENCE =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|[PX^_][^]*?(?:\x07|\x1b\\|$)|[ -/]*[0-Z\\-~])/g

/** Removes the characters that some programs print for each typed one. */
function withoutMask(line: string): string {
  let end = line.trimEnd().length
  while ('*•●'.includes(line.charAt(end - 1)) && end > 0) end--
  return line.slice(0, end)
}
