/*
 * Holds the help texts for working with teams and vaults, as two exported sections built by
 * section(): one for joining, sharing, leaving and single sign-on, the other for roles, approvals,
 * signing and restore. Both are plain data, evaluated once at load, and neither depends on the
 * other. Nothing is taken from the limits module, so every number in these texts is a literal that
 * has to be changed by hand when the rule behind it changes. Keys are grouped by prefix, but the
 * prefix does not decide the section: some "teamAdmin." keys belong to the team policies section
 * instead.
 */
import { section } from '../entry.ts'

/**
 * Several entries describe one process from different sides and have to agree. transferTo,
 * leaveNewOwner, pendingTransfer and ownershipOffer all say that the owner stays owner until the
 * other member accepts; delete, deleteName and exportPassword belong to deleting a team. The 7
 * days of an invitation stand in both inviteLink and inviteEmail, and the 256 characters in both
 * teams.name and vaults.name, so change them in pairs. require2fa and recordSessions cover the
 * same ground as the policies auth.require2fa and recording.required, including the list of what
 * is not recorded. samlCert speaks of one certificate; samlCert2 adds that two are accepted during
 * a rotation.
 */
export const teamsAndVaults = section('Teams and vaults', 'Settings › Account & Sync › Teams, Vaults (desktop)', {
  'teams.inviteLink': {
    label: 'Invite link',
    summary:
      "The link from the invitation email a team's owner sent you. Paste it to join the team with this account. An invitation works once, for 7 days, and only for the account with the address it was sent to. Some servers also ask for it when you create that account.",
  },
  'teams.name': {
    label: 'Team name',
    summary:
      'A team is a group of accounts that share vaults of hosts, keys and snippets. Required, up to 256 characters.',
    example: 'Operations',
  },
  'teams.inviteEmail': {
    label: 'Invite by email',
    summary:
      'The person gets a link to join, and needs or creates an account on this server with the same address. The link works once and expires after 7 days; after that, invite them again.',
  },
  'teams.memberPermission': {
    label: 'Vault access',
    summary:
      '“Can edit” lets the member change what is in the vault. “Can view” lets them connect to its hosts and read its session logs, but not add, edit, move, rename or delete anything, save a password or host key to it, or switch its logging. “Remove access” takes the vault away.',
    caution:
      "“Can view” does not keep secrets from the member. The app does not let them export or copy private keys, but their devices receive the vault's key, so saved passwords and private keys can be read there and copied into a vault of their own.",
  },
  'teams.accessMember': {
    label: 'Member',
    summary:
      'Lists the members of the team who have no access to this vault now. Invite anyone else to the team first.',
    apps: 'desktop',
  },
  'teams.accessEnds': {
    label: 'Access ends',
    summary:
      "When the member's access ends automatically. The end is signed into the team's member list, so every member's app honours it whatever the server says, and the server refuses the member from then on. The vault then needs a new key, as after removing access. Choosing “Can edit” or “Can view” later keeps the end; giving access again without one removes it.",
    default: 'Never: until you remove the access.',
    caution:
      'The member can then no longer open the vault or get anything new, but what their devices received before could have been copied.',
  },
  'teams.require2fa': {
    label: 'Require 2FA',
    summary:
      "Members need two-factor authentication on their account to open the team's vaults. It applies at once: members without it are locked out of those vaults until they turn it on.",
    default: 'Off.',
    apps: 'desktop',
  },
  'teams.recordSessions': {
    label: 'Record sessions on team hosts',
    summary:
      "Every member's desktop app records each session to a host in the team's vaults, whatever the host's or their own settings say, and shows a red “Recording” badge. Recordings stay on each member's device and are not uploaded. The phone app does not record. Commands run on several hosts at once, velmarch-cli run and file transfers are not recorded, and members can delete their recordings.",
    default: 'Off.',
    caution: 'A recording holds everything shown in the terminal.',
    apps: 'desktop',
    learnMore: 'docs/session-recording.md',
  },
  'teams.removeMode': {
    label: 'What happens to their account',
    summary:
      '“Convert to individual account” removes the member from the team and leaves them a personal account. “Delete their account” removes the account from the server; it is offered only for accounts that were made after an invitation to this team.',
    default: 'Convert to individual account.',
    caution: 'Either way, the keys of every vault they could open are replaced.',
    apps: 'desktop',
  },
  'teams.transferTo': {
    label: 'Transfer ownership',
    summary:
      "The member who becomes the owner once they accept. Until then you stay the owner; afterwards you keep edit access to the team's vaults.",
    apps: 'desktop',
  },
  'teams.leave': {
    label: 'Leave team',
    summary:
      "As a member you leave at once: the team's vaults are removed from this device, while your account and your own vault stay. As the owner you choose a new owner, and stay until they accept. If you are the only member, delete the team instead.",
    caution: "What you saved in the team's vaults stays with the team.",
  },
  'teams.leaveNewOwner': {
    label: 'New owner',
    summary:
      'This member is asked first. You stay the owner until they accept, and then you leave the team. Until then you can cancel and they can decline.',
  },
  'teams.pendingTransfer': {
    label: 'Waiting for the new owner',
    summary:
      'You stay the owner until the member accepts, but they can already view every vault. After that they own the team, and you leave it if you chose to. “Cancel transfer” takes back the request, and the access that came with it.',
  },
  'teams.ownershipOffer': {
    label: 'Take over …?',
    summary:
      'Accepting makes you the owner: you manage members, vaults and settings and get edit access to every team vault. Declining tells the owner, and ends the access that came with the offer.',
    caution:
      'If the owner chose to leave, they lose access as you accept, and the vaults they could open are marked for key rotation.',
  },
  'teams.delete': {
    label: 'Delete team',
    summary:
      "Deletes the team for everyone: its vaults with every host, key and snippet, its members' access, pending invites and its audit log. Members' devices close their copies at their next sync. Only the owner can do it, after typing the team's name.",
    caution: 'This cannot be undone.',
  },
  'teams.safetyNumber': {
    label: 'Safety number',
    summary:
      "Thirty digits made from an account's encryption keys. Yours is under Account & Sync › Security and account, each teammate's on their row. Compare them in person or over another channel you trust: if they match, the keys really are that person's, and the server cannot read or change what the team shares. “Mark as verified” remembers that on this device.",
    caution:
      "A number that changes means the account's keys changed: an account reset, or someone in between. The app pauses what depends on it until you have compared the new one.",
    learnMore: 'docs/team-trust.md',
  },
  'teams.restoreCompared': {
    label: 'I compared this number with …',
    summary:
      "Tick this once you have compared the number on the row with the one in that person's Account & Sync › Security and account. “Restore” then signs them into the team's member list with that number and shares exactly the vaults shown. “Restore all verified” leaves out everyone who is not marked as verified.",
    caution:
      'A number you did not compare may be a key the server put there, and whoever holds it can read the vaults shared with it.',
    learnMore: 'docs/team-trust.md',
  },
  'teams.deleteName': {
    label: 'Team name, to confirm',
    summary:
      "The team's name exactly as it is shown, with the same capitals and spaces. “Delete team” stays off until it matches.",
  },
  'teams.exportPassword': {
    label: 'Backup password',
    summary:
      "Encrypts the file that “Export the team's hosts first” writes, at least 8 characters. The file holds the team's vaults only, keys and saved passwords included. Restored after the team is gone, its items go into your own vault.",
    caution:
      "The password cannot be recovered, and anyone with the file and the password has every key in the team's vaults.",
  },
  'teams.saml': {
    label: 'Single sign-on (SAML)',
    summary:
      "Lets members sign in through your organisation's identity provider, any that speaks SAML 2.0. It proves who they are; their own encryption password still unlocks their data.",
    default: 'Not set up.',
    apps: 'desktop',
    learnMore: 'docs/sso-saml.md',
  },
  'teams.samlOrganization': {
    label: 'SSO organization name',
    summary:
      'The short name members type at “Sign in with SSO” to reach your identity provider. It is unique on the server: lowercase letters, digits and dashes.',
    example: 'acme',
    apps: 'desktop',
    learnMore: 'docs/sso-saml.md',
  },
  'teams.samlMetadataUrl': {
    label: 'IdP metadata URL',
    summary:
      'Where your identity provider publishes its SAML metadata. The app itself, not the server, downloads it and fills in the entity ID, the sign-in URL and the signing certificates. Fetch it again after the provider rotates its certificate.',
    example: 'https://idp.example.com/saml/metadata',
    apps: 'desktop',
  },
  'teams.samlMetadataXml': {
    label: 'IdP metadata XML',
    summary: 'The metadata document, pasted or loaded from a file, for a provider that has no URL to fetch it from.',
    apps: 'desktop',
  },
  'teams.samlEntityId': {
    label: 'IdP entity ID',
    summary:
      "The identity provider's name for itself (its Issuer). Every sign-in it sends must carry exactly this value.",
    example: 'https://idp.example.com/saml',
    apps: 'desktop',
  },
  'teams.samlSsoUrl': {
    label: 'IdP sign-in URL',
    summary: "The provider's single sign-on address for the HTTP-Redirect binding. Members' browsers are sent there.",
    caution: "It must be an https address. Plain http is accepted only for a provider on the server's own machine.",
    apps: 'desktop',
  },
  'teams.samlCert': {
    label: 'Signing certificate',
    summary: 'The certificate (PEM) the provider signs sign-ins with. A sign-in signed with any other key is refused.',
    apps: 'desktop',
  },
  'teams.samlCert2': {
    label: 'Second signing certificate',
    summary:
      'The next certificate, while the provider rotates its signing key. Both are accepted until you remove the old one.',
    default: 'Empty: only the first certificate is accepted.',
    apps: 'desktop',
  },
  'teams.samlEmailAttribute': {
    label: 'Email attribute',
    summary: "The SAML attribute that carries the member's email address.",
    default: 'Empty: the NameID when its format is emailAddress, else an attribute named email or mail.',
    example: 'http://schemas.xmlsoap.org/ws/2005/05/identity/claims/emailaddress',
    apps: 'desktop',
  },
  'teams.samlNameAttribute': {
    label: 'Name attribute',
    summary: "The SAML attribute that carries the member's display name, shown when a new account is created.",
    default: 'Empty: an attribute named displayName or name, else the email address.',
    apps: 'desktop',
  },
  'teams.samlRequire': {
    label: 'Require SSO for members',
    summary:
      "Members other than you can then sign in only through the team's identity provider; a password alone or another provider is refused. They still type their encryption password.",
    default: 'Off.',
    caution:
      'As the owner you keep password sign-in, to repair a broken setup. A member who leaves the team can sign in with their password again.',
    apps: 'desktop',
  },
  'teams.digest': {
    label: 'Activity digest',
    summary:
      "Emails the owner a summary of what changed in the team's vaults: who changed what and when, never the contents.",
    default: 'Off.',
    apps: 'desktop',
  },
  'vaults.team': {
    label: 'Team',
    summary: 'The team the new vault belongs to. You can give its members access to the vault.',
    apps: 'desktop',
  },
  'vaults.name': {
    label: 'Vault name',
    summary:
      'A vault is a separately encrypted collection of hosts, keys and snippets that you can share with a team. Required, up to 256 characters.',
    example: 'Production servers',
    apps: 'desktop',
  },
})

/**
 * Approval and delay are separate brakes on an admin's change, and the texts keep them apart. With
 * relaxApproval the change becomes a proposal to the owner; with relaxDelay it is made, but the
 * stricter value stays for a while: relaxed at 10:00 with a delay of 4 hours, the old setting
 * holds until 14:00, and the owner can revert it before then. In the same way
 * adminsMayDeleteVaults permits deletion, while deleteApproval turns it into a proposal. The role
 * entry relies on the check explained under teams.safetyNumber. The choices of relaxDelay are
 * listed in prose, so a new step must be added there by hand.
 */
export const teamAdmin = section(
  'Team roles, governance, upgrade and restore',
  'Settings › Account & Sync › Teams › a team',
  {
    'teamAdmin.role': {
      label: 'Role',
      summary:
        '“Member”, “Admin” or a custom role. A role that signs changes goes only to a member whose safety number you have verified.',
      default: 'Member.',
      learnMore: 'docs/team-policies.md',
      altLabels: ['Role of …'],
    },
    'teamAdmin.roleName': {
      label: 'Role name',
      summary: 'Shown on the rows of members who have the role. Up to 280 characters. The account server can read it.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.perms': {
      label: 'Permissions',
      summary:
        'What holders of this role may do. Inviting, removing, creating, sharing, rotating, deleting and managing policies sign team changes; viewing reports and exporting the audit log do not.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.adminsMayDeleteVaults': {
      label: 'Admins may delete vaults',
      summary: 'Lets admins delete a vault they have edit access to. A deleted vault can be restored for 30 days.',
      default: 'Off.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.deleteApproval': {
      label: "Deleting a vault needs the owner's approval",
      summary: 'When an admin deletes a vault, it goes to the owner as a proposal instead of happening at once.',
      default: 'Off.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.relaxApproval': {
      label: "Relaxing a policy needs the owner's approval",
      summary: 'When an admin relaxes a policy, it goes to the owner as a proposal instead of happening at once.',
      default: 'Off.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.relaxDelay': {
      label: 'Delay before a relaxation takes effect',
      summary:
        'How long the stricter setting stays after an admin relaxes a policy, so that you can revert it: none, 15 minutes, 1 hour, 4 hours or 24 hours.',
      default: 'No delay.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.closeLost': {
      label: 'Close the lost versions',
      summary:
        'Old vault keys that this device never had cannot be committed to the new member list. Closing them keeps the items written under them readable wherever the key is held; nothing is written under them again.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.signing': {
      label: 'Who signs changes',
      summary:
        'With “The owner and admins”, admins and the roles you grant sign changes within the rules. With “Only the owner”, you sign every change and admins can propose.',
      default: 'Owner and admins.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.personalOptIn': {
      label: "Apply …'s policy to my own hosts and keys on this device",
      summary:
        "The team's policy covers the team's own vaults. Switched on, it also covers your personal hosts, keys and settings, where its locked values are a floor too. It applies on this device only, and only you can change it.",
      default: 'Off.',
      learnMore: 'docs/team-policies.md',
    },
    'teamAdmin.restoreName': {
      label: 'Name of the new vault',
      summary:
        "The name of the vault made from this device's copy. It gets new keys, and members get access only when you give it.",
      learnMore: 'docs/team-policies.md',
    },
  },
)
