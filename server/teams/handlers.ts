/*
 * Connects the route names for teams, invitations and team vaults to the functions that serve
 * them, and holds no logic of its own.
 */
import type { Handlers } from '../handler.ts'
import { exportAudit, listAudit } from './audit-log.ts'
import { getDigest, setDigest } from './digest.ts'
import { grantAccess, listVaultMembers, revokeAccess, rotateVault } from './grants.ts'
import { acceptInvite, createInvite, listInvites, removeMember, withdrawInvite } from './members.ts'
import { createTeam, deleteTeam, listDeletedTeams, updateTeam } from './teams.ts'
import { acceptOffer, cancelOffer, declineOffer, offerTeam } from './transfer.ts'
import { createVault, deleteVault, listDeletedVaults, restoreVault } from './vaults.ts'
import { getTeam, listTeams } from './view.ts'

/**
 * The `satisfies` check compares each entry with the contract, yet keeps the exact route names in
 * the type of this object. The two entries under `wait` are asynchronous functions that open a
 * database transaction themselves, for their writes only, and do their slow work outside it. Plain
 * entries such as setDigest return their result directly and open no transaction in their own
 * code.
 */
export const teamHandlers = {
  'teams.create': createTeam,
  'teams.list': listTeams,
  'teams.get': getTeam,
  'teams.update': updateTeam,
  'teams.delete': deleteTeam,
  'teams.deleted': listDeletedTeams,
  'teams.invites.create': { wait: createInvite },
  'teams.invites.list': listInvites,
  'teams.invites.withdraw': withdrawInvite,
  'invites.accept': acceptInvite,
  'teams.members.remove': removeMember,
  'teams.transfer': offerTeam,
  'teams.transfer.cancel': cancelOffer,
  'teams.transfer.decline': declineOffer,
  'teams.transfer.accept': acceptOffer,
  'teams.vaults.deleted': listDeletedVaults,
  'teams.audit.get': listAudit,
  'teams.audit.export': { wait: exportAudit },
  'teams.digest.get': getDigest,
  'teams.digest.put': setDigest,
  'vaults.create': createVault,
  'vaults.delete': deleteVault,
  'vaults.restore': restoreVault,
  'vaults.rotate': rotateVault,
  'vaults.members.list': listVaultMembers,
  'vaults.members.grant': grantAccess,
  'vaults.members.revoke': revokeAccess,
} satisfies Handlers
