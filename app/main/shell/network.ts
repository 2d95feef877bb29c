import { networkInterfaces } from 'node:os'

type Interfaces = ReturnType<typeof networkInterfaces>

/** Changes when the computer gains or loses an external address. */
function networkSignature(interfaces: Interfaces): string {
  return Object.entries(interfaces)
    .flatMap(([name, addresses = []]) =>
      addresses.filter(({ internal }) => !internal).map(({ family, address }) => `${name}|${family}|${address}`),
    )
    .toSorted()
    .join(',')
}

/** Returns the function that ends the watch. */
export function watchNetwork(options: { onChange: () => void; intervalMs?: number; read?: () => Interfaces }) {
  const { onChange, intervalMs = 5000, read = networkInterfaces } = options
  const signature = () => {
    try {
      return networkSignature(read())
    } catch {
      // This can fail while an interface comes or goes; the next check will work.
      return undefined
    }
  }
  let last = signature()
  const timer = setInterval(() => {
    const now = signature() ?? last
    if (now === last) return
    last = now
    onChange()
  }, intervalMs).unref()
  return (): void => clearInterval(timer)
}
