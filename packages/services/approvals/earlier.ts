/*
 * Carries approvals over from the older stored values into the per-record form that approve and
 * noteOwnEdits write, once per store. The person's own edits are noted first; approvals of hosts,
 * snippets and forwarding rules follow, with originOf reading through the same meta. Item
 * versions, snippets and rules that no longer match their old approval are left out. All of it
 * runs in one transaction, which also sets the marker that stops a second run.
 */
import { z } from 'zod'
import { forwardApprovalKey, snippetApprovalKey } from '#core-model/records/approvals'
import type { Entity } from '#core-model/records/entities'
import { entityStamp } from '#core-model/records/stamps'
import { isRecord } from '#crypto/envelope'
import type { DeviceValueName } from '#store/stored-names'
import { yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import {
  approve,
  type DeviceMeta,
  deviceMeta,
  MADE_HERE,
  noteOwnEdits,
  originOf,
  Profile,
  versionOf,
} from './approvals.ts'
import { approveForward, forwardSubject } from './forwards.ts'
import { forwardPorts } from './own-edits.ts'

const TAKEN_OVER = 'approvals.takenOver'

/** The edits that the person has made after the versions `since`. An empty text is the time before the record. */
const OwnWrites = z.object({ version: z.string(), since: z.array(z.string()) })
const HostApproval = z.object({ profile: Profile, items: z.record(z.string(), z.string()) })

/**
 * Earlier versions stored all approvals of a kind as one value. Those values stay for them, since without any they would
 * ask nothing.
 */
export async function takeOverApprovals(entities: EntityService): Promise<void> {
  if (await deviceMeta(entities.context.store).get(TAKEN_OVER)) return
  await entities.transaction(async (inner) => {
    const meta = deviceMeta(inner.context.store)
    const ownWrites = await readEntries(meta, 'teamHosts.ownWrites')
    const read = async (id: string): Promise<Entity | undefined> => {
      await yieldIfOverdue()
      return inner.get(id)
    }
    // The versions that an old approval may name and still hold. With the stamp v3 and an entry {
    // version: v3, since: [v1] }, the result is [v3, v1], as only the person's own edits lie
    // between. Once the stamp has moved on to v4, the entry no longer applies and only [v4] is
    // left.
    const sinceOf = (record: Entity): string[] => {
      const { data } = OwnWrites.safeParse(ownWrites.get(record.id))
      const version = entityStamp(record)
      return data?.version === version ? [version, ...data.since] : [version]
    }
    for (const id of ownWrites.keys()) {
      const record = await read(id)
      if (record && sinceOf(record).includes(''))
        await noteOwnEdits(meta, id, { origin: MADE_HERE, version: versionOf(record) })
    }

    for (const [hostId, stored] of await readEntries(meta, 'teamHosts.approved')) {
      const { data } = HostApproval.safeParse(stored)
      if (!data) continue
      const origins: Record<string, string> = {}
      for (const [id, version] of Object.entries(data.items)) {
        const record = await read(id)
        // An item whose version does not match gets no origin, but the host is still approved with
        // its stored profile.
        if (record && sinceOf(record).includes(version)) origins[id] = await originOf(meta, record)
      }
      await approve(meta, hostId, { profile: data.profile, origins })
    }

    for (const [id, key] of await readEntries(meta, 'snippets.approved')) {
      const snippet = await read(id)
      if (snippet?.type === 'snippet' && snippetApprovalKey(snippet) === key)
        await approve(meta, id, { profile: { text: key }, origins: { [id]: await originOf(meta, snippet) } })
    }

    const ports = forwardPorts(inner)
    const approvedRules = await readEntries(meta, 'forwards.approvals')
    for (const rule of await inner.listAll('port_forward_rule')) {
      const approved = approvedRules.get(rule.id)
      const started = await meta.get(`forwards.autoStart.${rule.id}`)
      if (!approved && !started) continue
      const { asked, profile } = await forwardSubject(ports, rule)
      const route = Array.isArray(profile['route']) ? profile['route'].join(',') : ''
      // A rule that asks nothing is compared by key and route: the route entries r1 and r2 make
      // key@[r1,r2].
      if (asked ? approved === asked.key : started === `${forwardApprovalKey(rule)}@[${route}]`)
        await approveForward(ports, rule)
    }
    await meta.set(TAKEN_OVER, true)
  })
}

async function readEntries(meta: DeviceMeta, key: DeviceValueName): Promise<Map<string, unknown>> {
  const stored = await meta.get(key)
  return new Map(isRecord(stored) ? Object.entries(stored) : [])
}
