import { z } from 'zod'
import { importId } from './data.ts'
import { Id, Ts } from '#core-model/base'
import { CloudSyncConfig } from '#core-model/hosts/hosts'
import { type InvokeTable, Nothing } from '../conventions.ts'

const OneGroup = z.object({ groupId: Id })

/** Groups that mirror the machines of a cloud provider. */
export const cloudInvokes = {
  'cloud.providers.list': {
    in: Nothing,
    out: z.array(z.object({ id: CloudSyncConfig.shape.provider, name: z.string(), available: z.boolean() })),
  },
  'cloud.credentials.set': {
    in: OneGroup.extend({
      accessKeyId: z.string().min(1),
      secretAccessKey: z.string().min(1),
      sessionToken: z.string().optional(),
      region: z.string().min(1),
    }),
    out: Nothing,
  },
  'cloud.credentials.status': {
    in: OneGroup,
    /** Both for this device. Others have their own credentials, and refresh the group when they want. */
    out: z.object({ configured: z.boolean(), refreshedAt: Ts.optional() }),
  },
  'cloud.credentials.clear': { in: OneGroup, out: Nothing },
  'cloud.group.sync': {
    in: OneGroup.extend({ importId }),
    out: z.object({ added: z.array(Id), removed: z.array(Id) }),
  },
} satisfies InvokeTable
