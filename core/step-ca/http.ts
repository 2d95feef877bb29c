import { request as askHttp } from 'node:http'
import { request as askHttps, type RequestOptions } from 'node:https'
import { text } from 'node:stream/consumers'
import type { z } from 'zod'
import { isStepCaUrl } from '#core-model/keys/certificates'
import { parseForeignJson } from '#core-model/foreign-json'
import { RpcError } from '#rpc/errors'
import { networkError } from '../connect-errors.ts'

const MAX_RESPONSE_BYTES = 1024 * 1024
const TIMEOUT_MS = 30_000

/** Node's error codes for a certificate that no trusted authority has signed. */
const UNTRUSTED_CODES = new Set([
  'CERT_SIGNATURE_FAILURE',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
])

export interface JsonRequest {
  url: URL
  /** If set, the request is a POST with this body. */
  post?: { type: 'application/json' | 'application/x-www-form-urlencoded'; body: string }
  /** Replaces the certificate authorities that this computer trusts. */
  trust?: Pick<RequestOptions, 'ca' | 'rejectUnauthorized'>
  signal: AbortSignal
}

export interface JsonResponse {
  isOk: boolean
  status: number
  /** The parsed JSON body; undefined if it is not JSON. */
  json: unknown
}

/** Sends a request over https; http only to this computer. Follows no redirects. */
export async function requestJson({ url, post, trust, signal }: JsonRequest): Promise<JsonResponse> {
  if (!isStepCaUrl(url.origin)) throw new RpcError('INVALID_PARAMS', `${url.origin} is not an https address`)
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  try {
    return await send(url, post, { ...trust, signal: AbortSignal.any([signal, limit]) })
  } catch (error) {
    signal.throwIfAborted()
    if (limit.aborted) throw new RpcError('CONNECT_TIMEOUT', `${url.host} did not answer in time`)
    const { code = '' } = error as NodeJS.ErrnoException
    if (UNTRUSTED_CODES.has(code))
      throw new RpcError('HOSTKEY_REJECTED', `${url.host} is not vouched for by a trusted root`)
    throw networkError(error, url.host)
  }
}

/** Validates an answer. Throws if it does not match the schema. */
export function expectJson<Value>(schema: z.ZodType<Value>, json: unknown): Value {
  const { success, data } = schema.safeParse(json)
  if (success) return data
  throw new RpcError('INTERNAL', 'The server answers in another way than a step-ca server')
}

function send(url: URL, post: JsonRequest['post'], options: RequestOptions): Promise<JsonResponse> {
  const headers = { accept: 'application/json', ...(post && { 'content-type': post.type }) }
  return new Promise((resolve, reject) => {
    const ask = url.protocol === 'https:' ? askHttps : askHttp
    const request = ask(url, { ...options, headers, method: post ? 'POST' : 'GET' }, (response) => {
      let length = 0
      response.on('data', (chunk: Buffer) => {
        length += chunk.length
        if (length > MAX_RESPONSE_BYTES) response.destroy(new Error('The answer is too long'))
      })
      const status = response.statusCode ?? 0
      text(response).then((body) => resolve({ isOk: status >= 200 && status < 300, status, json: parse(body) }), reject)
    })
    request.on('error', reject)
    request.end(post?.body)
  })
}

function parse(text: string): unknown {
  try {
    return parseForeignJson(text)
  } catch {
    return undefined
  }
}
