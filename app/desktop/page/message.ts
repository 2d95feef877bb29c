/**
 * A message is a list of JSON values that may hold byte arrays at any depth. JSON carries the values; the byte arrays
 * travel beside it, in the form that suits the channel.
 */
export interface Packed {
  text: string
  bytes: Uint8Array[]
}

export interface MessageCodec {
  pack: (message: unknown[]) => Packed
  unpack: (packed: Packed) => unknown[]
}

/** Used at both ends: the page gets the source of this function, so it must not use anything outside itself. */
export function messageCodec(): MessageCodec {
  type Place = (string | number)[]

  function pack(message: unknown[]): Packed {
    const places: Place[] = []
    const bytes: Uint8Array[] = []
    const plain = takeBytes(message, [], places, bytes)
    return { text: JSON.stringify(bytes.length > 0 ? [plain, places] : [plain]), bytes }
  }

  function unpack({ text, bytes }: Packed): unknown[] {
    const [message, places = []]: [unknown[], Place[]?] = JSON.parse(text)
    for (const [i, place] of places.entries()) {
      let holder: unknown = message
      for (const key of place.slice(0, -1)) holder = member(holder, key)
      const last = place.at(-1) ?? ''
      // Only a placeholder may be replaced: a forged path could otherwise reach a prototype in the main process.
      if (member(holder, last) === null) Object.assign(Object(holder), { [last]: bytes[i] })
    }
    return message
  }

  function member(holder: unknown, key: string | number): unknown {
    return Object.getOwnPropertyDescriptor(Object(holder), key)?.value
  }

  function takeBytes(value: unknown, place: Place, places: Place[], bytes: Uint8Array[]): unknown {
    if (!holdsBytes(value)) return value
    if (value instanceof Uint8Array) {
      places.push(place)
      bytes.push(value)
      return null
    }
    if (Array.isArray(value)) return value.map((item, i) => takeBytes(item, [...place, i], places, bytes))
    const members = Object.entries(value).map(([key, item]) => [key, takeBytes(item, [...place, key], places, bytes)])
    return Object.fromEntries(members)
  }

  function holdsBytes(value: unknown): value is object {
    if (typeof value !== 'object' || value === null) return false
    if (value instanceof Uint8Array) return true
    if (Array.isArray(value)) return value.some(holdsBytes)
    // `for…in` builds no array of keys: for a long listing, that took longer than its JSON.
    for (const key in value) if (holdsBytes((value as Record<string, unknown>)[key])) return true
    return false
  }

  return { pack, unpack }
}
