import { isSame } from '#core-model/canonical-json'
import { faultError } from '#core-model/connect/connect-fault'
import type { ConnectFault } from '#core-model/connect/connect-progress'
import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import type { Host } from '#core-model/hosts/hosts'
import { LoginPlace, type PersonalCredential } from '#core-model/keys/credentials'
import { type PromptPayload, TEAM_HOST_FIELDS } from '#core-model/connect/prompts'
import type { ConnectContext, ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { ASKED_FIRST } from '#core-model/records/record-fields'
import {
  type Approval,
  approvalOf,
  approve,
  type ProfileValue,
  review,
  type Writing,
} from '#services/approvals/approvals'
import { unlessCancelled } from './cancel.ts'
import type { SessionDeps } from './ports.ts'
import { chainIdsOf, shown, sourcesOf, type TeamHostProfile, teamHostProfile } from './team-profile.ts'
import { findVault } from './vaults.ts'

const UNKNOWN_PLACE = { address: null, port: null }

type Ports = Pick<SessionDeps, 'meta' | 'entities' | 'writer' | 'vaults' | 'prompts' | 'people'>

/** Where this device last connected to a shared host. */
export async function approvedPlace(meta: SessionDeps['meta'], hostId: string): Promise<LoginPlace | undefined> {
  return LoginPlace.safeParse((await approvalOf(meta, hostId))?.profile).data
}

/** What the person approves. */
interface Pending {
  now: Approval
  /** The person's own login for the host, if it is not yet bound to this place. */
  login: PersonalCredential | undefined
  change: PromptPayload<'team-host-changed'>
}

/**
 * Before connecting to a shared host, shows what other members have changed since the person last approved it on this
 * device, and where their personal login would be sent if it was saved for another place.
 */
export class TeamHostGuard {
  readonly #ports: Ports

  constructor(ports: Ports) {
    this.#ports = ports
  }

  /** `hops` are in the order in which they are dialled. Returns whether the person was asked, and has accepted. */
  async check(
    hops: ConnectContext['hops'],
    { interactive, signal }: { interactive: boolean; signal?: AbortSignal },
  ): Promise<boolean> {
    const vaults = await this.#ports.vaults()
    for (let hasAccepted = false; ; hasAccepted = true) {
      // All are compared before the first question: while the person reads it, others could change back what this
      // connect has already read. What they change meanwhile is asked about in the next round.
      const questions: { host: Host; pending: Pending }[] = []
      for (const { host, resolved } of hops) {
        const pending = await this.pending(host, resolved, findVault(vaults, host.vaultId))
        if (pending) questions.push({ host, pending })
      }
      if (questions.length === 0) return hasAccepted
      for (const { host, pending } of questions) {
        const fault: ConnectFault = { kind: 'TEAM_HOST_CHANGED', host: host.label }
        const refusal = () => faultError(fault, { hostId: host.id })
        if (!interactive) throw refusal()
        const question = { ...pending.change, ...(host !== hops.at(-1)!.host && { jump: true }) }
        const asked = this.#ports.prompts.request('team-host-changed', question, signal)
        const { accept } = await unlessCancelled(asked, signal)
        if (!accept) throw refusal()
        await this.#approve(host.id, pending)
      }
    }
  }

  /**
   * The changes that the person has to approve, if any. The first use and the person's own changes are approved
   * automatically, unless a personal login would be sent to a new place or run what others have set.
   */
  async pending(host: Host, resolved: ResolvedHostConfig, vault: Vault | undefined): Promise<Pending | null> {
    if (!isSharedVault(vault)) return null
    const sources = await sourcesOf(this.#ports, host, resolved)
    const profile = teamHostProfile(host, resolved, sources)
    const { now, approved, foreign } = await review(this.#ports.meta, host.id, profile, sources.values())
    const login = await this.#unboundLogin(resolved, profile)
    if (isSame(approved, now) && !login) return null

    // A login of an earlier version may be sent wherever this device has already used it.
    const isNew = !approved && (login?.password || login?.keyId || login?.identityId)
    const place = login?.savedFor ?? (isNew ? UNKNOWN_PLACE : {})
    const usesOwnLogin = profile.credentialsFromPersonal && resolved.effectiveUsername.source.id !== undefined
    const asked = usesOwnLogin ? ASKED_FIRST.filter((field) => profile[field]) : []
    const seen = approved?.profile ?? Object.fromEntries(asked.map((field) => [field, null]))
    const before: Record<string, ProfileValue> = { ...seen, ...place }
    const fields = TEAM_HOST_FIELDS.filter((field) => field in before && !isSame(before[field], profile[field]))
    if (fields.length === 0 || !foreign) {
      await this.#approve(host.id, { now, login })
      return null
    }

    // Includes the names of jump hosts that were removed from the route.
    const named = new Map(sources)
    for (const id of chainIdsOf(before['chain'])) {
      const record = await this.#ports.entities.find('host', id, host.vaultId)
      if (record) named.set(id, record)
    }
    const changes = fields.map((field) => {
      return { field, before: shown(field, before[field] ?? null, named), after: shown(field, profile[field], named) }
    })
    return {
      now,
      login,
      change: {
        hostId: host.id,
        label: host.label,
        vaultName: vault?.name,
        ...(login && { ownLogin: true }),
        ...(await this.#authorOf(foreign)),
        changes,
      },
    }
  }

  async #authorOf({ updatedBy, updatedAt: changedAt, dirty }: Writing) {
    const { people } = this.#ports
    // What was not sent yet was written here, whoever had changed it before.
    if (dirty || (updatedBy && updatedBy === (await people.me())))
      return { changedBy: null, changedByName: null, changedByYou: true, changedAt }
    const changedBy = updatedBy ?? null
    return { changedBy, changedByName: changedBy && (await people.name(changedBy)), changedAt }
  }

  async #unboundLogin(
    { credentialsFromPersonal, effectiveUsername: { source } }: ResolvedHostConfig,
    { address, port, proxy, chain }: TeamHostProfile,
  ): Promise<PersonalCredential | undefined> {
    const login = credentialsFromPersonal.value && source.id ? await this.#ports.entities.get(source.id) : undefined
    if (login?.type !== 'personal_credential') return undefined
    return isSame(login.savedFor, { address, port, proxy, chain }) ? undefined : login
  }

  async #approve(hostId: string, { now, login }: Pick<Pending, 'now' | 'login'>): Promise<void> {
    const { meta, writer } = this.#ports
    await approve(meta, hostId, now)
    const { data: savedFor } = LoginPlace.safeParse(now.profile)
    if (login)
      await writer.update(login.id, (stored) =>
        stored.type === 'personal_credential' ? { ...stored, savedFor } : undefined,
      )
  }
}
