/*
 * Turns JSON of varying shape into an import draft. `walk` goes down through lists and objects: an
 * object with an address becomes a host, and others are treated as folders whose name leads to a
 * group. Objects are first turned into an `Entry` with lower-case keys, so the names in the lookup
 * lists must be in lower case too. The order within those lists decides which key is taken.
 */
import { errorWithText } from '#core-model/error-text'
import { messageOf } from '#core-model/errors'
import type { ImportDraft } from '#core-model/records/import-records'
import type { ImportInput, ReadFile } from '#services/context'
import { yieldIfOverdue } from '#store/time-slice'
import { parseListedAddress } from '../addresses.ts'
import { DraftBuilder, fileOf, loginConfig } from '../draft.ts'
import { partsOf } from '../text.ts'

const TOP_LISTS = ['hosts', 'sessions', 'connections', 'items']
const FOLDER_LISTS = [...TOP_LISTS, 'children', 'folders']
const ADDRESS = ['host', 'hostname', 'address', 'ip', 'server']
const NAME = ['name', 'label', 'title', 'alias']
const USERNAME = ['user', 'username', 'login']
const PASSWORD = ['password', 'pass']
const NOTES = ['notes', 'note', 'comment', 'description']
const KEY_FILE = ['identityfile', 'keyfile', 'privatekeypath', 'key']

/** The properties of an object that are not null, by their names in lower case. */
type Entry = ReadonlyMap<string, unknown>

/** Accepts a list of hosts, an object that contains one, or a tree of named folders. */
export async function parseJsonImport(input: ImportInput, readFile: ReadFile): Promise<ImportDraft> {
  const draft = new DraftBuilder('json', input, readFile)
  let top: unknown
  try {
    top = JSON.parse(input.content)
  } catch (error) {
    // The parser's message quotes the text at the error, which may be a password.
    const reason = messageOf(error).replace(/, (?:\.{3})?".*/s, '')
    draft.warn(errorWithText('IMPORT_json', { reason }), fileOf(input))
  }
  if (typeof top === 'object' && top !== null) {
    // Just the first list found at the top is walked, in the order of `TOP_LISTS`. Without one,
    // the object itself is walked, and may be a single host or a folder.
    const list = Array.isArray(top) ? top : listsOf(entryOf(top), TOP_LISTS)[0]
    await walk(draft, list ?? top, null)
  }
  return draft.finish()
}

async function walk(draft: DraftBuilder, value: unknown, groupId: string | null): Promise<void> {
  // The `await` also prevents a stack overflow, however deeply the file is nested.
  await yieldIfOverdue()
  // Passed over without counting as skipped, unlike a bare text or number.
  if (value === null) return
  if (typeof value !== 'object') return draft.skip(errorWithText('IMPORT_jsonEntry'))
  if (Array.isArray(value)) {
    for (const element of value) await walk(draft, element, groupId)
    return
  }
  const entry = entryOf(value)
  if (ADDRESS.some((key) => entry.has(key))) return addHost(draft, entry, groupId)

  // A name such as "Prod/Web" leads to two nested groups.
  const folderId = draft.groupAt(partsOf(textOf(entry, NAME) ?? '', '/'), groupId)
  const lists = listsOf(entry, FOLDER_LISTS)
  if (lists.length === 0) draft.skip(errorWithText('IMPORT_jsonEntry'))
  await walk(draft, lists, folderId)
}

async function addHost(draft: DraftBuilder, entry: Entry, parentDraftId: string | null): Promise<void> {
  const { host: address, user, port: writtenPort } = parseListedAddress(textOf(entry, ADDRESS) ?? '')
  if (!address) return draft.skip(errorWithText('IMPORT_jsonEntry'))
  const label = textOf(entry, NAME) ?? address
  const login = { user: textOf(entry, USERNAME) ?? user, password: textOf(entry, PASSWORD) }
  const keyPath = textOf(entry, KEY_FILE)
  const keyDraftId = keyPath && (await draft.addKey(keyPath))
  // Some programs store the key itself under "key".
  if (keyPath && !keyDraftId) draft.missKey(keyPath.replace(/\n.*/s, '…'), label)
  const tagNames = tagsOf(entry.get('tags'))
  const port = entry.get('port') ?? writtenPort
  const config = {
    ...draft.connectionConfig(
      label,
      textOf(entry, ['protocol']),
      typeof port === 'number' ? `${port}` : textOf(entry, ['port']),
    ),
    ...loginConfig(login),
  }
  draft.addHost({ parentDraftId, label, address, notes: textOf(entry, NOTES), config, tagNames, keyDraftId })
}

function entryOf(value: object): Entry {
  const present = Object.entries(value).filter(([, member]) => member !== null)
  // Reversed because a `Map` keeps the last of equal keys: of "Host" and "host", the one written
  // first wins. As nulls are gone, `has` means that there is a value.
  return new Map(present.reverse().map(([key, member]) => [key.toLowerCase(), member]))
}

function listsOf(entry: Entry, keys: string[]): unknown[][] {
  return keys.map((key) => entry.get(key)).filter((value) => Array.isArray(value))
}

/** Uses the first of the keys that exists, whatever its value. */
function textOf(entry: Entry, keys: string[]): string | undefined {
  // A blank text or a number gives undefined, and later keys are not tried: with name 5 and label
  // "web", a host is labelled with its address.
  const value = entry.get(keys.find((key) => entry.has(key)) ?? '')
  return (typeof value === 'string' && value.trim()) || undefined
}

function tagsOf(value: unknown): string[] {
  if (typeof value === 'string') return partsOf(value, /[;,]/)
  // Elements that are blank or not text are dropped: ["a", 3, " "] gives ["a"].
  return Array.isArray(value) ? value.flatMap((tag) => (typeof tag === 'string' && tag.trim()) || []) : []
}
