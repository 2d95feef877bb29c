/*
 * Defines and validates the settings of a proxy, with the static type derived from the schema.
 */
import { z } from 'zod'
import { Port } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'

export const ProxySpec = z.object({
  type: z.enum(['socks5', 'http', 'socks4']),
  host: z.string().min(1),
  port: Port,
  username: boundedText(1024).optional(),
  password: boundedText(4096).optional(),
})
export type ProxySpec = z.infer<typeof ProxySpec>
