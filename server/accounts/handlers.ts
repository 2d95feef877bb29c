/*
 * Maps the names of the health, sign-in, recovery, account, device and user-key endpoints to the
 * functions that answer them. Such a function takes the server context and the request, and what
 * it returns is the answer. Passwords, limits and stored keys are dealt with in those functions,
 * so this table only decides which one runs.
 */
import { VERSION } from '#core-model/version'
import type { Handlers } from '../handler.ts'
import { deleteAccount, restoreAccount } from './deletion.ts'
import {
  earlierKeysOf,
  listDevices,
  publicKeysOf,
  publishedSshKeys,
  publishSshKeys,
  revokeDevice,
  signOut,
} from './devices.ts'
import { changePassword, resetAccount } from './password.ts'
import { checkEmail, startEmailCheck, updateProfile } from './profile.ts'
import { completeRecovery, recoveryStatus, removeRecoveryKit, startRecovery, storeRecoveryKit } from './recovery.ts'
import { stepUp, viewSession } from './session.ts'
import { prelogin, signIn } from './sign-in.ts'
import { signUp } from './sign-up.ts'
import { disableTwoFactor, enableTwoFactor, setUpTwoFactor } from './two-factor.ts'
import { viewUser } from './users.ts'

/**
 * The check against Handlers leaves the object its own narrower type, and a function with the
 * wrong request or answer type fails to compile. The two entries under wait are async functions.
 * For account.get the user id comes from the session, so a request cannot name another account.
 */
export const accountHandlers = {
  'health.get': () => ({ ok: true, version: VERSION }),
  'auth.prelogin': prelogin,
  'auth.signup': signUp,
  'auth.login': signIn,
  'auth.logout': signOut,
  'auth.session.get': viewSession,
  'auth.stepUp': stepUp,
  'auth.recover.start': startRecovery,
  'auth.recover.complete': { wait: completeRecovery },
  'account.get': (context, { session }) => viewUser(context, session.userId),
  'account.patch': updateProfile,
  'account.email.verify.start': { wait: startEmailCheck },
  'account.email.verify': checkEmail,
  'account.password': changePassword,
  'account.reset': resetAccount,
  'account.twoFactor.setup': setUpTwoFactor,
  'account.twoFactor.enable': enableTwoFactor,
  'account.twoFactor.disable': disableTwoFactor,
  'account.recovery.get': recoveryStatus,
  'account.recovery.put': storeRecoveryKit,
  'account.recovery.delete': removeRecoveryKit,
  'account.delete': deleteAccount,
  'account.restore': restoreAccount,
  'devices.list': listDevices,
  'devices.revoke': revokeDevice,
  'devices.currentSshKeys.put': publishSshKeys,
  'devices.handleKeys.get': publishedSshKeys,
  'users.keys.get': publicKeysOf,
  'users.keys.earlier': earlierKeysOf,
} satisfies Handlers
