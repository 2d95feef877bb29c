import { errorWithText } from '#core-model/error-text'
import { validateServerUrl } from '#core-model/account/server-url'
import { unanswered } from './errors.ts'

export type Fetch = (url: string, request: RequestInit) => Promise<Response>

/** Requests a path from one account server. */
export type ServerFetch = (path: string, request: RequestInit) => Promise<Response>

/**
 * Allows only https. If there is no response, the request rejects with "NETWORK"; any other TypeError is a bug in our
 * code, and must not look like a lost connection.
 */
export function serverFetch(baseUrl: string, send: Fetch = fetch): ServerFetch {
  return async (path, request) => {
    if (validateServerUrl(baseUrl) !== undefined)
      throw errorWithText('VALIDATION_https', {
        serverUrl: baseUrl,
      })
    // A redirect could send the password's proof to a server without encryption.
    return orNetworkError(baseUrl, send(new URL(path, baseUrl).href, { redirect: 'manual', ...request }))
  }
}

export async function orNetworkError<T>(baseUrl: string, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    throw unanswered(baseUrl, error)
  }
}
