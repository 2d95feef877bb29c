import { isAllowedExternalUrl } from '../external-url.ts'

export type WarpgateApproval = { url: string; securityKey?: string }

/** One round of keyboard-interactive authentication. */
export type InteractiveRound = {
  name?: string | null
  instruction?: string | null
  prompts?: readonly { prompt?: string | null }[] | null
}

const URL_RE = /https?:\/\/[^\s"'<>`]+/i
/** Anchored at the start of the punctuation. Otherwise a server could make the search take quadratic time. */
const TRAILING_PUNCTUATION_RE = /(?<![.,;:!?)\]}])[.,;:!?)\]}]+$/
const KEY_RE = /security key\W{0,3}([A-Za-z0-9][A-Za-z0-9-]{1,63})/i

/** The approval that a Warpgate server asks for in this round, or null. */
export function warpgateApproval(round: InteractiveRound): WarpgateApproval | null {
  const prompts = round.prompts?.map(({ prompt }) => prompt) ?? []
  const text = [round.name, round.instruction, ...prompts].join('\n')
  if (!/warpgate/i.test(text)) return null
  const url = URL_RE.exec(text)?.[0].replace(TRAILING_PUNCTUATION_RE, '')
  if (url === undefined || !isAllowedExternalUrl(url)) return null
  const securityKey = KEY_RE.exec(text)?.[1]
  return securityKey === undefined ? { url } : { url, securityKey }
}
