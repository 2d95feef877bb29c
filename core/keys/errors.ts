import { RpcError } from '#rpc/errors'

const MESSAGES = {
  KEY_PASSPHRASE_REQUIRED: 'The key needs a passphrase',
  KEY_PASSPHRASE_WRONG: 'The passphrase does not open the key',
  KEY_PARSE_FAILED: 'The key cannot be read: it is damaged, cut off or no key at all',
}

export function keyError(kind: keyof typeof MESSAGES): RpcError {
  return new RpcError(kind, MESSAGES[kind])
}

/** Runs a parser on untrusted bytes. Whatever it throws means that they are not a valid key. */
export function parsing<Value>(read: () => Value): Value {
  try {
    return read()
  } catch (error) {
    throw asParseFailure(error)
  }
}

export function asParseFailure(error: unknown): RpcError {
  return error instanceof RpcError ? error : keyError('KEY_PARSE_FAILED')
}
