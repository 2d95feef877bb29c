/** The id of a vault in the details of an event. In CSV, every quote is doubled. */
const VAULT_ID = /("+)vaultId\1:\1([\w-]+)\1/g

/** Adds the names of vaults to an exported audit log, since the server does not know them. */
export async function* withVaultNames(
  log: AsyncIterable<Uint8Array>,
  names: ReadonlyMap<string, string>,
): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  const name = (text: string) =>
    text.replaceAll(VAULT_ID, (found: string, quote: string, id: string) => {
      const known = names.get(id)
      if (known === undefined) return found
      return `${found},${quote}vaultName${quote}:${JSON.stringify(known).replaceAll('"', quote)}`
    })
  let rest = ''
  for await (const chunk of log) {
    const text = rest + decoder.decode(chunk, { stream: true })
    const end = text.lastIndexOf('\n') + 1
    rest = text.slice(end)
    yield name(text.slice(0, end))
  }
  yield name(rest)
}
