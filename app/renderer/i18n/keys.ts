import type { ParseKeys } from 'i18next'
import type { CONNECT_TEXT } from '#core-model/connect/connect-text'
import type { ERROR_TEXT } from '#core-model/error-text'
import type { MACRO_TEXT } from '#core-model/snippets/macro-text'
import type { NOTIFY_TEXT } from '#core-model/notifications/notify-text'

/** The English catalogues as types: a missing key does not compile, so no screen can show a bare key. */
interface Catalogues {
  account: typeof import('./en/account.json')
  common: typeof import('./en/common.json')
  forms: typeof import('./en/forms.json')
  forwarding: typeof import('./en/forwarding.json')
  hosts: typeof import('./en/hosts.json')
  keychain: typeof import('./en/keychain.json')
  knownhosts: typeof import('./en/knownhosts.json')
  lock: typeof import('./en/lock.json')
  logs: typeof import('./en/logs.json')
  notifications: typeof import('./en/notifications.json')
  otherNames: typeof import('./en/otherNames.json')
  palette: typeof import('./en/palette.json')
  profile: typeof import('./en/profile.json')
  prompts: typeof import('./en/prompts.json')
  recordings: typeof import('./en/recordings.json')
  sessions: typeof import('./en/sessions.json')
  settings: typeof import('./en/settings.json')
  sftp: typeof import('./en/sftp.json')
  snippets: typeof import('./en/snippets.json')
  teamPolicy: typeof import('./en/teamPolicy.json')
  terminal: typeof import('./en/terminal.json')
  connect: Record<keyof typeof CONNECT_TEXT, string>
  errors: Record<keyof typeof ERROR_TEXT, string>
  macro: Record<keyof typeof MACRO_TEXT, string>
  notify: Record<keyof typeof NOTIFY_TEXT, string>
  /** Only translations, by help id: the English texts are in core-model. */
  fieldHelp: Record<string, string>
}

/** A key with its namespace, such as "common:nav.hosts", for tables that are translated when rendered. */
export type TextKey<Namespace extends keyof Catalogues = 'common'> = Namespace extends unknown
  ? `${Namespace}:${Exclude<ParseKeys<Namespace>, `${string}:${string}`>}`
  : never

declare module 'i18next' {
  interface CustomTypeOptions {
    defaultNS: 'common'
    resources: Catalogues
  }
}
