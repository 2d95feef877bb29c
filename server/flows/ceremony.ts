import { z } from 'zod'
import type { ServerContext } from '../handler.ts'
import { refuseClient, refuseWithText } from '../refusal.ts'
import { passkeyHost } from './passkeys.ts'

const credential = { id: z.string(), rawId: z.string(), type: z.literal('public-key') }
const extensions = z.object({}).default({})

/** The browser's credential, as its `toJSON` serializes it. */
const Created = z.object({
  ...credential,
  response: z.object({ clientDataJSON: z.string(), attestationObject: z.string() }),
  clientExtensionResults: extensions,
})
const Used = z.object({
  ...credential,
  response: z.object({ clientDataJSON: z.string(), authenticatorData: z.string(), signature: z.string() }),
  clientExtensionResults: extensions,
})

/** The options that the WebAuthn page passes to the browser, and whether they create a passkey. */
export function ceremonyOf({ flows }: ServerContext, state: string): { creates: boolean; options: object } | undefined {
  const add = flows.passkeyAdd.taskOf(state)
  const task = add ?? flows.passkeySignIn.taskOf(state)
  return task && { creates: add !== undefined, options: task.options }
}

/** Verifies the browser's response, and returns the address to redirect to. */
export async function finishCeremony(context: ServerContext, state: string, answer: unknown): Promise<string> {
  const { flows } = context
  const next = flows.passkeyAdd.taskOf(state)
    ? await checkCreated(context, state, Created.parse(answer))
    : await checkUsed(context, state, Used.parse(answer))
  return next ?? refuseLate()
}

export const abandonCeremony = ({ flows }: ServerContext, state: string): string =>
  flows.passkeyAdd.abandon(state) ?? flows.passkeySignIn.abandon(state) ?? refuseLate()

async function checkCreated(
  context: ServerContext,
  state: string,
  response: z.infer<typeof Created>,
): Promise<string | undefined> {
  const { verifyRegistrationResponse } = await import('@simplewebauthn/server')
  const { passkeyAdd } = context.flows
  const task = passkeyAdd.taskOf(state) ?? refuseLate()
  const { registrationInfo: made } = await accepted(
    verifyRegistrationResponse({ response, ...expected(context, task.options.challenge) }),
  )
  if (!made) return refuseUnaccepted()
  const { id, publicKey, counter } = made.credential
  const isSynced = made.credentialDeviceType === 'multiDevice'
  return passkeyAdd.finish(state, {
    userId: task.userId,
    id,
    publicKey,
    counter,
    isSynced,
    isBackedUp: made.credentialBackedUp,
  })
}

async function checkUsed(
  context: ServerContext,
  state: string,
  response: z.infer<typeof Used>,
): Promise<string | undefined> {
  const { verifyAuthenticationResponse } = await import('@simplewebauthn/server')
  const { database, flows, now } = context
  const task = flows.passkeySignIn.taskOf(state) ?? refuseLate()
  const passkey = database.get<{ userId: string; publicKey: Uint8Array<ArrayBuffer>; counter: number }>(
    'SELECT user_id AS userId, public_key AS publicKey, counter FROM passkeys WHERE id = ?',
    response.id,
  )
  if (!passkey) return refuseUnaccepted()
  const { userId, publicKey, counter } = passkey
  const { verified, authenticationInfo: used } = await accepted(
    verifyAuthenticationResponse({
      response,
      ...expected(context, task.options.challenge),
      credential: { id: response.id, publicKey, counter },
    }),
  )
  if (!verified) return refuseUnaccepted()
  database.run(
    'UPDATE passkeys SET counter = ?, backed_up = ?, last_used_at = ? WHERE id = ?',
    used.newCounter,
    Number(used.credentialBackedUp),
    now(),
    response.id,
  )
  return flows.passkeySignIn.finish(state, { userId })
}

const expected = (context: ServerContext, expectedChallenge: string) => ({
  expectedChallenge,
  expectedOrigin: context.config.url,
  expectedRPID: passkeyHost(context),
  requireUserVerification: true,
})

/** The library throws if the response does not match. */
const accepted = <Checked>(checking: Promise<Checked>): Promise<Checked> => checking.catch(refuseUnaccepted)

const refuseUnaccepted = (): never => refuseWithText('PASSKEY_INVALID')
const refuseLate = (): never => refuseClient('PASSKEY_INVALID', 'This page has expired. Start again in Velmarch.')
