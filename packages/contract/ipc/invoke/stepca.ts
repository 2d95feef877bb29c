import { z } from 'zod'
import { Id } from '#core-model/base'
import { type InvokeTable, Nothing, mirror } from '../conventions.ts'

const OneKey = z.object({ keyId: Id })

/** Gets short-lived certificates for a key from a step-ca server. */
export const stepCaInvokes = {
  'stepca.provisioners': {
    in: z.object({ caUrl: z.string(), rootFingerprint: z.string() }),
    out: mirror('stepca.provisioners').out,
  },
  'stepca.setup': {
    in: OneKey.extend({
      /** As entered by the person. Null removes it from the key. */
      config: z
        .object({
          url: z.string(),
          rootFingerprint: z.string(),
          provisioner: z.string(),
          provisionerType: z.enum(['JWK', 'OIDC']),
          principals: z.array(z.string()),
        })
        .nullable(),
    }),
    out: Nothing,
  },
  'stepca.renew': {
    in: OneKey.extend({ password: z.string().optional() }),
    out: z.object({ certificateId: Id, validBefore: z.number() }),
  },
} satisfies InvokeTable
