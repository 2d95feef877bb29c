import { Socket } from 'node:net'
import { networkInterfaces } from 'node:os'
import type { Duplex } from 'node:stream'

/** An address of this computer, with its network interface. */
export interface OwnAddress {
  name: string
  family: string
  address: string
}

/** Where a connection begins. Undefined if another program or a jump host has opened it. */
export function ownAddressOf(socket: Duplex): OwnAddress | undefined {
  const address = socket instanceof Socket ? socket.localAddress : undefined
  return ownAddresses().find((own) => own.address === address)
}

/**
 * Whether its interface has other addresses instead, as in another network: nothing will ever arrive again. An interface
 * without any may get the same one back, and the connection then goes on.
 */
export function isReplaced({ name, family, address }: OwnAddress): boolean {
  const now = ownAddresses()
  return (
    now.every((own) => own.address !== address) &&
    now.some((own) => own.name === name && own.family === family && !LINK_LOCAL.test(own.address))
  )
}

/** An interface has these before it gets an address from its network. */
const LINK_LOCAL = /^(?:169\.254\.|fe80:)/i

function ownAddresses(): OwnAddress[] {
  try {
    return Object.entries(networkInterfaces()).flatMap(([name, addresses = []]) =>
      addresses.map(({ family, address }) => ({ name, family, address })),
    )
  } catch {
    // This can fail while an interface comes or goes.
    return []
  }
}
