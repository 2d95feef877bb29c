import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#core-model/expiry'

export interface Limit {
  max: number
  withinMs: number
}

/** How often each caller may do something. */
export const LIMITS = {
  /** Requests without a session, by address. */
  anonymousCall: { max: 120, withinMs: MINUTE_MS },
  /** By address, which a whole office may share: a setting raises it. */
  signup: { max: 60, withinMs: HOUR_MS },
  /** Wrong passwords for one email address, by address of the caller, or by device if it is signed in. */
  failedProof: { max: 10, withinMs: 15 * MINUTE_MS },
  /** Wrong passwords for one email address, from any address. Beyond this, the next limit holds for strangers. */
  failedProofByAnybody: { max: 30, withinMs: HOUR_MS },
  /**
   * By network, so that whoever knows the password gets in from a new one. More would help those who guess: with 1,000
   * networks, they get 5,000 tries a day.
   */
  failedProofByStranger: { max: 5, withinMs: DAY_MS },
  /** Wrong codes for one account, from any address: six digits are easy to guess. */
  failedSecondFactor: { max: 5, withinMs: 15 * MINUTE_MS },
  /** Nobody else ever gets a handle that was taken once. */
  newHandle: { max: 10, withinMs: DAY_MS },
  /** Responses that no identity provider of the team has signed, by address. */
  forgedAnswer: { max: 10, withinMs: 15 * MINUTE_MS },
  /**
   * Messages of one account about the hosts that it is connected to. A device sends three a minute for each vault, and
   * each may go to a whole team.
   */
  presence: { max: 600, withinMs: MINUTE_MS },
  mail: { max: 50, withinMs: HOUR_MS },
  aiCall: { max: 100, withinMs: HOUR_MS },
  /** New keys for one vault, by signers other than the team's owner. */
  rotation: { max: 3, withinMs: DAY_MS },
} satisfies Record<string, Limit>
export type LimitName = keyof typeof LIMITS

export interface ServerConfig {
  port: number
  /** The folder that holds the database and its key file. */
  data: string
  /** The public address. Passkeys are bound to its host. */
  url: string
  /** "invited" allows the first account, people with an invite link, and those whom the identity provider vouches for. */
  signup: 'open' | 'invited'
  mail: { smtp: string; from: string } | null
  sso: { issuer: string; clientId: string; clientSecret: string; mode: 'hybrid' | 'enforced' } | null
  ai: { url: string; key: string; model: string } | null
  limits: Record<LimitName, Limit>
}

const PREFIX = 'VELMARCH_SERVER_'

/** Outside of the project's folder, so that a fresh clone finds it too. Older installations have theirs inside. */
const defaultFolder = () =>
  existsSync('server-data') ? 'server-data' : join(homedir(), '.local/share/velmarch-server')

/** Every setting has a default. An invalid value stops the server at startup. */
export function readConfig(environment: NodeJS.ProcessEnv): ServerConfig {
  const get = (name: string) => environment[PREFIX + name] || undefined
  const need = (name: string) => get(name) ?? invalid(name, 'must be set too')
  const needAddress = (name: string) => {
    const text = need(name)
    return isWebAddress(URL.parse(text)) ? text : invalid(name, 'must be a web address')
  }
  const oneOf = <Value extends string>(name: string, values: readonly Value[], otherwise: Value): Value => {
    const text = get(name) ?? otherwise
    return values.find((value) => value === text) ?? invalid(name, `must be one of ${values.join(', ')}`)
  }

  const port = Number(get('PORT') ?? 8470)
  if (!Number.isInteger(port) || port < 0 || port > 65_535) invalid('PORT', 'must be a port')
  const url = URL.parse(get('URL') ?? `http://localhost:${port}`)
  if (!isWebAddress(url) || url.href !== `${url.origin}/`)
    invalid('URL', 'must be a web address without a path, such as https://sync.example.com')
  const signups = Number(get('SIGNUPS_PER_HOUR') ?? LIMITS.signup.max)
  if (!Number.isInteger(signups) || signups < 1) invalid('SIGNUPS_PER_HOUR', 'must be a number above 0')
  const smtp = get('SMTP')
  if (smtp && !isMailServer(URL.parse(smtp)))
    invalid('SMTP', 'must be like smtps://name:password@mail.example.com, with %23 for # and %2F for / in the password')
  if (smtp && !/\S@\S/.test(need('MAIL_FROM'))) invalid('MAIL_FROM', 'must be an email address')
  return {
    port,
    data: resolve(get('DATA') ?? defaultFolder()),
    url: url.origin,
    signup: oneOf('SIGNUP', ['open', 'invited'], get('URL') ? 'invited' : 'open'),
    mail: smtp ? { smtp, from: need('MAIL_FROM') } : null,
    sso: get('OIDC_ISSUER')
      ? {
          issuer: needAddress('OIDC_ISSUER'),
          clientId: need('OIDC_CLIENT_ID'),
          clientSecret: need('OIDC_SECRET'),
          mode: oneOf('SSO_MODE', ['hybrid', 'enforced'], 'hybrid'),
        }
      : null,
    ai: get('AI_URL') ? { url: needAddress('AI_URL'), key: get('AI_KEY') ?? '', model: need('AI_MODEL') } : null,
    limits: { ...LIMITS, signup: { ...LIMITS.signup, max: signups } },
  }
}

const isWebAddress = (address: URL | null): address is URL => address !== null && /^https?:$/.test(address.protocol)

/** After a "#" or "/" in the password, the rest of the address would be taken for something else. */
const isMailServer = (address: URL | null): boolean =>
  address !== null &&
  /^smtps?:$/.test(address.protocol) &&
  address.hostname !== '' &&
  /^\/?$/.test(address.pathname) &&
  address.hash === ''

function invalid(name: string, message: string): never {
  throw new Error(`${PREFIX}${name} ${message}`)
}
