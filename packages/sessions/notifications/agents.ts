/** A longer line is not a question. */
const LINE_MAX = 400

/** How command-line coding agents ask for permission. */
const QUESTIONS = [
  // Claude Code
  String.raw`Do you want to (?:proceed|make this edit|create|overwrite|allow)\b[^?]{0,160}\?`,
  String.raw`Claude needs your (?:permission|approval|input)\b`,
  String.raw`Claude is waiting for your input\b`,
  // Codex
  String.raw`Would you like to (?:run the following command|make the following edits|apply these changes)\b`,
  String.raw`Allow command\?`,
  String.raw`Approval requested\b`,
  // Gemini CLI
  String.raw`Allow execution of\b[^?]{0,200}\?`,
  String.raw`Apply this change\?`,
  String.raw`Waiting for user confirmation\b`,
]
const QUESTION = new RegExp(String.raw`\b(?:${QUESTIONS.join('|')})`)

export function isAgentQuestion(line: string): boolean {
  return line.length <= LINE_MAX && QUESTION.test(line)
}
