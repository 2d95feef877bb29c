import type { Handlers } from '../handler.ts'
import { SERVER_VERSION } from '../version.ts'
import { prelogin, signIn } from './sign-in.ts'
import { signUp } from './sign-up.ts'

export const accountHandlers = {
  'health.get': () => ({ ok: true, version: SERVER_VERSION }),
  'auth.prelogin': prelogin,
  'auth.signup': signUp,
  'auth.login': signIn,
} satisfies Handlers
