import { validateServerUrl } from '#core-model/account/server-url'
import { messageOf, VelmarchError } from '#core-model/errors'
import { NETWORK } from './errors.ts'

export type Fetch = (url: string, request: RequestInit) => Promise<Response>

/** Asks one account server for a path. */
export type ServerFetch = (path: string, request: RequestInit) => Promise<Response>

/**
 * Only by https. A request that gets no answer fails with "NETWORK"; any other type error is a fault of ours, and must
 * not look like a lost connection.
 */
export function serverFetch(baseUrl: string, send: Fetch = fetch): ServerFetch {
  return async (path, request) => {
    if (validateServerUrl(baseUrl) !== undefined)
      throw new VelmarchError('VALIDATION', 'The sync server must use https (plain http only on this computer)', {
        serverUrl: baseUrl,
      })
    // A redirect could lead a password's proof to a server without encryption.
    return answered(send(new URL(path, baseUrl).href, { redirect: 'manual', ...request }))
  }
}

export async function answered<T>(answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    throw new VelmarchError(NETWORK, messageOf(error))
  }
}
