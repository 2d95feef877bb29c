/*
 * Binds the functions of the neighbouring modules to one `TrustState` and hands them out as a
 * single `TeamTrust` object. The closures share that state, so what one call records, such as a
 * justified key or a missing one, is there for the next. Most entries only pass their arguments
 * on; the few with a body combine two pieces of state that have to change together or be read as
 * one.
 */
import type { TeamTrust, TeamTrustPorts } from '../items/team-trust.ts'
import { sendAttestations } from './attest.ts'
import {
  acceptOwnerKeyChange,
  acceptTeam,
  acceptVault,
  compareOwnerKeyAgain,
  forgetTeam,
  keepOwnerKey,
  verifyMember,
} from './decisions.ts'
import { appliedPolicy, knowsPolicy, mayAddHosts, policiesOfTeams } from './device-policy.ts'
import { justifyRing, markOf, notePending, openEnvelope } from './envelopes.ts'
import { closeEnded, keepsDeletedCopy, keepsWithheldVault, nextEnd, openFromDevice } from './gate.ts'
import { refresh } from './refresh.ts'
import { unmetRequirement } from './requirements.ts'
import { TrustState } from './state.ts'
import { countAttention, viewTeams } from './views.ts'

/**
 * Trusts the account's teams by what they have signed and what the person accepts, never because the server says so.
 */
export const trustSignedTeams = (ports: TeamTrustPorts): TeamTrust => trustIn(new TrustState(ports))

/**
 * Takes a state from outside, so that a caller who keeps a reference to it sees the same data that
 * the returned object works on.
 */
export function trustIn(state: TrustState): TeamTrust {
  return {
    load: () => openFromDevice(state),
    refresh: (vaults, report) => refresh(state, vaults, report),
    gate: (vaultId) => state.findings.gates.get(vaultId),
    notePending: (vault) => notePending(state, vault),
    justifyRing: (vault, ring) => justifyRing(state, vault, ring),
    // Only a missing key of exactly this version is settled. If version 3 is noted as missing and
    // version 2 is justified, the note stays. There is one note per vault, so a later
    // `noteKeyMissing` replaces the earlier one.
    markJustified(vaultId, keyVersion) {
      state.justified.add(markOf(vaultId, keyVersion))
      if (state.keyMissing.get(vaultId)?.k === keyVersion) state.keyMissing.delete(vaultId)
    },
    openEnvelope: (vault, envelope) => openEnvelope(state, vault, envelope),
    noteKeyMissing: (teamId, vaultId, k) => void state.keyMissing.set(vaultId, { teamId, k }),
    keepsDeletedCopy: (teamId, vaultId, name) => keepsDeletedCopy(state, teamId, vaultId, name),
    keepsWithheldVault: async (teamId, vaultId) => keepsWithheldVault(state, teamId, vaultId),
    unmetRequirement: (teamId) => unmetRequirement(state, teamId),
    appliedPolicy: (teamId) => appliedPolicy(state, teamId),
    mayAddHosts: (teamId) => mayAddHosts(state, teamId),
    knowsPolicy: (teamId) => knowsPolicy(state, teamId),
    policies: () => policiesOfTeams(state),
    attention: () => countAttention(state),
    nextEnd: () => nextEnd(state),
    closeEnded: () => closeEnded(state),
    // Records without a planned run add nothing to the list. The check for an empty list matters
    // because `Math.min()` without arguments gives `Infinity`, which would pass for a time; null
    // says that no run is due.
    nextCheckpointRun() {
      const due = state.records.flatMap(({ checkpointAfterSupersedes }) => checkpointAfterSupersedes ?? [])
      return due.length > 0 ? Math.min(...due) : null
    },
    sendAttestations: (trigger) => sendAttestations(state, trigger),

    teamsChanged() {
      state.teams.markChanged()
      state.askedForLosses.clear()
    },
    // Read at the time of the call. To get a list that was requested after some event, take the
    // mark at the event and pass it to `teamList` later.
    teamsMark: () => state.teams.mark,
    teamList: (mark) => state.teams.read(mark),
    views: (mark) => viewTeams(state, mark),
    acceptTeam: (teamId, shown) => acceptTeam(state, teamId, shown),
    acceptVault: (vaultId) => acceptVault(state, vaultId),
    acceptOwnerKeyChange: (teamId, fingerprint) => acceptOwnerKeyChange(state, teamId, fingerprint),
    keepOwnerKey: (teamId) => keepOwnerKey(state, teamId),
    compareOwnerKeyAgain: (teamId, fingerprint) => compareOwnerKeyAgain(state, teamId, fingerprint),
    verifyMember: (userId, fingerprint) => verifyMember(state, userId, fingerprint),
    forget: (teamId) => forgetTeam(state, teamId),
    drop: (teamId) => state.drop(teamId),
  }
}
