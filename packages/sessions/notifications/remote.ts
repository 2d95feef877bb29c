/*
 * Turns the code and data of an operating system command into a notification, or into null when
 * there is nothing to show yet. Codes 9 and 777 are complete in themselves. Code 99 may come in
 * parts, which are joined by id in a map until a part without `d=0` arrives. Texts, ids and the
 * number of waiting entries are limited, since a program chooses them all.
 */
import { cutText } from '#core-model/text/cut-text'
import { keepNewest } from '../keep-newest.ts'

const REMOTE_TEXT_MAX = 1024
const ENCODED_MAX = 2048
/** The number of notifications whose remaining parts have not arrived yet. */
const PENDING_MAX = 8
const ID_MAX = 64

export interface RemoteNotification {
  title: string
  body: string
}

/** Parses the three escape sequences by which programs request a notification: OSC 9, 777 and 99. */
export class RemoteNotificationParser {
  readonly #pending = new Map<string, RemoteNotification>()

  read(code: number, data: string): RemoteNotification | null {
    if (code === 9) {
      // With a number in front it has another meaning, such as a progress bar.
      return data === '' || /^\d{1,2}(?:;|$)/.test(data) ? null : { title: '', body: clip(data) }
    }
    if (code === 777) {
      // Without a match both texts stay empty, which gives null. The body takes further semicolons
      // and line breaks: `notify;CI;a;b` gives `CI` and `a;b`.
      const [, title = '', body = ''] = /^notify;([^;]*)(?:;([^]*))?$/.exec(data) ?? []
      return unlessEmpty({ title: clip(title), body: clip(body) })
    }
    return code === 99 ? this.#readPart(data) : null
  }

  /** `key=value:key=value;text`. */
  #readPart(data: string): RemoteNotification | null {
    const split = data.indexOf(';')
    const [metadata, payload] = split < 0 ? [data, ''] : [data.slice(0, split), data.slice(split + 1)]
    const values = readMetadata(metadata)
    const id = (values.get('i') ?? '').slice(0, ID_MAX)
    const part = values.get('p') ?? 'title'
    if (part === 'close') this.#pending.delete(id)
    if (part !== 'title' && part !== 'body') return null

    const text = values.get('e') === '1' ? decode(payload) : payload
    const before = this.#pending.get(id) ?? { title: '', body: '' }
    const notification = { ...before, [part]: clip(before[part] + text) }
    // A map keeps the place of a key that is set again, so without this a renewed id would stay
    // among the old ones. It also forgets a finished notification.
    this.#pending.delete(id)
    if (values.get('d') !== '0') return unlessEmpty(notification)
    keepNewest(this.#pending.set(id, notification), PENDING_MAX)
    return null
  }
}

function readMetadata(text: string): Map<string, string> {
  const values = new Map<string, string>()
  for (const item of text.split(':')) {
    const split = item.indexOf('=')
    if (split > 0) values.set(item.slice(0, split), item.slice(split + 1))
  }
  return values
}

function decode(payload: string): string {
  // Cut before decoding, so that 2048 characters give at most 1536 bytes.
  return Buffer.from(payload.slice(0, ENCODED_MAX), 'base64').toString()
}

function clip(text: string): string {
  return cutText(text, REMOTE_TEXT_MAX)
}

function unlessEmpty(notification: RemoteNotification): RemoteNotification | null {
  return notification.title === '' && notification.body === '' ? null : notification
}
