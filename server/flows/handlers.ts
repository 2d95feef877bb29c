/*
 * Binds the route ids of single sign-on, SAML and passkeys to the functions that answer them.
 * `satisfies` checks the table against `Handlers` but keeps the exact type of every entry.
 */
import type { Handlers } from '../handler.ts'
import {
  deletePasskey,
  exchangePasskey,
  finishPasskeyAdd,
  listPasskeys,
  renamePasskey,
  startPasskeyAdd,
  startPasskeySignIn,
} from './passkeys.ts'
import { removeSaml, saveSaml, viewSaml } from './saml-settings.ts'
import { exchangeSaml, startSaml } from './saml.ts'
import { exchangeSignOn, signInBySignOn, signOnConfig, signUpBySignOn, startSignOn } from './sign-on.ts'

/**
 * The entries that open a flow are wrapped in `{ wait }`, the others are bare functions. The two
 * passkey starts, for example, return promises, while finishing and exchanging a passkey return
 * plain values.
 */
export const flowHandlers = {
  'auth.sso.config': signOnConfig,
  'auth.sso.start': { wait: startSignOn },
  'auth.sso.exchange': exchangeSignOn,
  'auth.sso.login': signInBySignOn,
  'auth.sso.signup': signUpBySignOn,
  'auth.saml.start': { wait: startSaml },
  'auth.saml.exchange': exchangeSaml,
  'teams.saml.get': viewSaml,
  'teams.saml.put': saveSaml,
  'teams.saml.delete': removeSaml,
  'account.passkeys.list': listPasskeys,
  'account.passkeys.register.start': { wait: startPasskeyAdd },
  'account.passkeys.register.finish': finishPasskeyAdd,
  'account.passkeys.rename': renamePasskey,
  'account.passkeys.delete': deletePasskey,
  'auth.passkey.start': { wait: startPasskeySignIn },
  'auth.passkey.exchange': exchangePasskey,
} satisfies Handlers
