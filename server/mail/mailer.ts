import { createLogger } from '#core-model/logger'
import { cutText } from '#core-model/text/cut-text'
import { withoutUnsafeChars } from '#core-model/text/unsafe-text'
import type { ServerConfig } from '../config.ts'
import type { Limits } from '../limits.ts'
import { refuseWithText } from '../refusal.ts'

const logger = createLogger('server.mail')

const NAME_MAX = 64

export interface Mail {
  to: string
  subject: string
  text: string
}

/**
 * A name that somebody has chosen, for the text of a mail to others. It stays one short line without a link: otherwise
 * this server would send strangers whatever its users like.
 */
export const nameInMail = (name: string): string =>
  cutText(withoutUnsafeChars(name).replaceAll(/[.:/](?=\S)/g, '$& '), NAME_MAX)

/** Sends mail through the configured mail server, if there is one. */
export class Mailer {
  readonly #config: ServerConfig['mail']
  readonly #limits: Limits

  constructor({ mail }: ServerConfig, limits: Limits) {
    this.#config = mail
    this.#limits = limits
  }

  get isOn(): boolean {
    return this.#config !== null
  }

  /** Rejects if the mail server refuses the mail. `userId` is the account that caused it. */
  async send(userId: string, mail: Mail): Promise<void> {
    if (!this.#config) throw new Error('no mail server is set')
    this.#limits.take('mail', userId)
    const { smtp, from } = this.#config
    // Loaded with the first mail: most servers send none for days.
    const { createTransport } = await import('nodemailer')
    try {
      await createTransport(smtp).sendMail({ from, ...mail })
    } catch (error) {
      // The message may quote addresses.
      logger.warn('a mail was not taken', { reason: String(error).replaceAll(/\S*@\S*/g, '…') })
      refuseWithText('INTERNAL_mail')
    }
  }
}
