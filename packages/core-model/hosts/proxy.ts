import { z } from 'zod'
import { Port } from '../base.ts'

export const ProxySpec = z.object({
  type: z.enum(['socks5', 'http', 'socks4']),
  host: z.string().min(1),
  port: Port,
  username: z.string().optional(),
  password: z.string().optional(),
})
export type ProxySpec = z.infer<typeof ProxySpec>
