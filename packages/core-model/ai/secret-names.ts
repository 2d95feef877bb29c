const SECRET_WORDS = [
  'password',
  'authorization',
  'auth',
  'passwd',
  'passphrase',
  'pass',
  'pw',
  'pwd',
  'secret',
  'token',
  'tokens',
  'apikey',
  'credential',
  'credentials',
  'privatekey',
  'secretkey',
  'accesskey',
]
const SECRET_PAIRS = [
  'api key',
  'access key',
  'account key',
  'private key',
  'secret key',
  'auth key',
  'client secret',
  'session key',
  'key data',
]
const SECRET_SUFFIX = /(?:password|passwd|pass|pwd|secret|token|key)$/
const NOT_SECRET_WORDS = [
  'compass',
  'bypass',
  'encompass',
  'trespass',
  'overpass',
  'underpass',
  'surpass',
  'monkey',
  'donkey',
  'turkey',
  'hockey',
  'jockey',
  'whiskey',
  'hotkey',
  'turnkey',
]
const NOT_SECRET_KEY_BEFORE = [
  'primary',
  'foreign',
  'sort',
  'partition',
  'public',
  'unique',
  'shortcut',
  'hot',
  'cache',
  'map',
  'group',
  'index',
  'lookup',
  'idempotency',
  'routing',
]

/** Whether a variable or setting with this name probably contains a secret. */
export function isSecretName(name: string): boolean {
  // The shell's working folders.
  if (name === 'PWD' || name === 'OLDPWD') return false
  const words = name
    .replace(/(?<=[a-z0-9])(?=[A-Z])/g, '_')
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word !== '')
  if (words.some((word, index) => SECRET_WORDS.includes(word) || SECRET_PAIRS.includes(`${word} ${words[index + 1]}`)))
    return true
  const last = words.at(-1)?.replace(/\d+$/, '') ?? ''
  if (!SECRET_SUFFIX.test(last) || NOT_SECRET_WORDS.includes(last)) return false
  return last !== 'key' || !NOT_SECRET_KEY_BEFORE.includes(words.at(-2) ?? '')
}
