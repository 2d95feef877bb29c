/*
 * Plays the authenticator app for a test account, on the server's clock.
 */
import { Secret, TOTP } from 'otpauth'
import type { Person, TestServer } from './account-server.ts'

/**
 * Matches the default period of `TOTP`: from 45 s, one advance leads to 75 s, which is the next
 * step.
 */
const STEP_MS = 30_000

/** Turns on two-factor authentication. Each code comes from a new time step. */
export async function turnOnTwoFactor(server: TestServer, { api }: Person) {
  const { secret } = await api['account.twoFactor.setup']({ body: {} })
  const authenticator = new TOTP({ secret: Secret.fromBase32(secret) })
  const nextCode = () => {
    server.advance(STEP_MS)
    return authenticator.generate({ timestamp: server.now() })
  }
  const enable = () => api['account.twoFactor.enable']({ body: { code: nextCode() } })
  return { secret, nextCode, enable, ...(await enable()) }
}
