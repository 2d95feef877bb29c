/*
 * Builds the help entries for logging in, managing an account, publishing SSH public keys and
 * syncing through a folder, with one section call for each exported constant. A call receives a
 * heading, the place where the fields are found, and an object that maps each field id to its
 * texts. The calls run once, when the module is first loaded, and share no state here. No entry
 * refers to another, so a rule that several texts repeat, such as the eight-character minimum in
 * the first two sections, has to be edited in each of them.
 */
import { section } from '../entry.ts'

/**
 * Logging in, creating an account and recovering one share this section, so the ids tell more than
 * the labels. account.password is the existing password and account.newPassword a fresh one, yet
 * both are labelled Password; the second also lists New password as an alternative. The recovery
 * key has 52 characters, which makes 13 groups of four, and its example shows the first three.
 * With single sign-on, proving who you are and unlocking the data are separate steps. That is why
 * account.ssoEncryptionPassword needs its own text, while account.password describes one secret
 * that does both.
 */
export const accountConnect = section('Account: log in, create, recover', 'Settings › Account & Sync', {
  'account.serverUrl': {
    label: 'Server URL',
    summary:
      'The address of the account server that you or your organisation run. An account lives on one server. The app also works without one, and then your vaults stay on this device.',
    example: 'https://sync.example.com',
    caution:
      'Use an https address. Plain http sends your sign-in unprotected, and the desktop app accepts it only for a server on this computer.',
    learnMore: 'docs/self-hosting.md',
  },
  'account.email': {
    label: 'Email',
    summary: 'The address your account is registered under on this server. It is your username there.',
    example: 'alex@example.com',
  },
  'account.password': {
    label: 'Password',
    summary:
      'Proves to the server who you are, and unlocks your encrypted data on this device. The password itself is never sent.',
  },
  'account.totp': {
    label: 'Authenticator code',
    summary:
      'The 6-digit code your authenticator app shows for Velmarch. You are asked for it only when two-factor authentication is on for your account.',
    example: '123 456',
    altLabels: ['6-digit code'],
  },
  'account.name': {
    label: 'Name',
    summary: "The name your teammates see, for example in a team's member list. Up to 256 characters.",
    example: 'Alex Example',
  },
  'account.newPassword': {
    label: 'Password',
    summary:
      'The password of your account, at least 8 characters. It also encrypts your data before anything is uploaded, so the server never sees your hosts or keys.',
    caution:
      "Nobody can reset it, not even the server's administrator. If you forget it, only your recovery kit gets you back in.",
    altLabels: ['New password'],
  },
  'account.confirmPassword': {
    label: 'Confirm password',
    summary: 'The same password again, to catch a typo.',
    altLabels: ['Confirm new password'],
  },
  'account.recoveryKey': {
    label: 'Recovery key',
    summary: 'The 52-character key from your recovery kit. Spaces, dashes and capitals do not matter.',
    example: 'ABCD-EFGH-JKMN-…',
    caution: 'Recovering sets a new password and signs out your other devices. The kit still works: keep it safe.',
  },
  'account.ssoEncryptionPassword': {
    label: 'Encryption password',
    summary:
      'Single sign-on proves who you are but cannot unlock your data. This separate password encrypts and unlocks your vaults on your devices and never leaves them. At least 8 characters when you first set it.',
    caution: 'Your organisation cannot reset it, so keep a recovery kit.',
  },
  'account.ssoOrganization': {
    label: 'SSO organization',
    summary:
      "The short name the team's owner chose for its single sign-on. The app sends you to that team's identity provider. Leave it empty to use the server's own sign-in provider, if it has one.",
    example: 'acme',
    caution:
      "Names are first come, first served on a server. Before the browser opens, the app shows the team's name and the provider's address: continue only if both are yours.",
    learnMore: 'docs/sso-saml.md',
  },
})

/**
 * The id prefix does not tell the section: account.passkeyName and account.emailCode are here, but
 * account.email belongs to the login section. Two kinds of six-digit code are described, and only
 * the emailed one has a lifetime and a number of tries in its text. The wording "6-digit code" is
 * an alternative label of both twoFactor.code and account.totp, so it does not identify an entry
 * by itself. Changing the password makes the recovery kit useless, whereas recovering with the kit
 * leaves it working, so the cautions of security.newPassword and account.recoveryKey must not be
 * merged.
 */
export const accountProfile = section('Account: profile and security', 'Settings › Account & Sync, when logged in', {
  'profile.name': {
    label: 'Display name',
    summary: 'The name your teammates see. Required, up to 256 characters.',
    apps: 'desktop',
  },
  'profile.email': {
    label: 'Email',
    summary: 'The new email address of your account. You log in with it from then on.',
    apps: 'desktop',
  },
  'account.currentPassword': {
    label: 'Current password',
    summary: 'Your password as it is now. It proves that it is you who makes the change.',
  },
  'security.newPassword': {
    label: 'New password',
    summary:
      'At least 8 characters, and different from your current password. Your data stays encrypted; its keys are wrapped again with the new password.',
    caution: 'The change makes your recovery kit useless. Create a new one straight after.',
  },
  'twoFactor.code': {
    label: 'Authenticator code',
    summary:
      'The 6-digit code your authenticator app shows once you have added the secret to it. Typing it proves that the app is set up; from then on, logging in needs your password and a code.',
    caution:
      'Turning two-factor authentication on shows ten one-time recovery codes, only once. Turning it off needs a current code and deletes them.',
    altLabels: ['6-digit code'],
  },
  'account.passkeyName': {
    label: 'Passkey name',
    summary:
      'A name that tells this passkey apart in the list. Up to 64 characters. Adding a passkey also asks for your password, and for your authenticator code when two-factor authentication is on, because a passkey replaces that code when you log in.',
    example: 'Work laptop, fingerprint reader',
    learnMore: 'docs/passkeys.md',
  },
  'account.emailCode': {
    label: 'Code',
    summary:
      'The six-digit code the server emailed to you. It proves that the address is yours, and teammates then see it marked as verified. A code works for 15 minutes and for five tries.',
    learnMore: 'docs/team-trust.md',
  },
  'recovery.stored': {
    label: "I've printed or saved my recovery kit",
    summary:
      'Tick this once the recovery key is somewhere safe outside this device. It is shown only this once, and is the one way back in if you forget your password.',
    caution: 'Whoever has the key and knows your email address can set a new password for your account.',
    altLabels: ["I've stored this key somewhere safe"],
  },
  'danger.typeDelete': {
    label: 'Type DELETE to confirm',
    summary: 'The button works only once you have typed the word DELETE, in capitals.',
    caution:
      'Deleting your account removes it and its synced data from the server; it can be restored for 30 days. Resetting it deletes every vault and item for good.',
    apps: 'desktop',
  },
})

/**
 * The password entry covers both kinds of change, to the handle and to the published keys. Ticking
 * no key is a valid request with a large effect, since it withdraws every published key, and the
 * text has to say so because an empty selection could pass for doing nothing. By the stated rule
 * for handles, "alex" fits with four lowercase letters, "ab" is one character short, and "Alex"
 * fails because of its capital.
 */
export const keyDirectory = section(
  'Public key directory',
  'Settings › Account & Sync › Public key directory (desktop)',
  {
    'keyDirectory.handle': {
      label: 'Handle',
      summary:
        'A short public name under which your SSH public keys are published on the account server, so that an administrator can fetch them. 3 to 32 lowercase letters, digits or hyphens.',
      example: 'alex',
      caution:
        'Anyone who can reach the server can read these keys without logging in, and the handle shows that they are yours.',
      apps: 'desktop',
    },
    'keyDirectory.password': {
      label: 'Account password',
      summary: 'Your account password, needed to change the handle or the published keys.',
      apps: 'desktop',
    },
    'keyDirectory.keys': {
      label: 'Keys to publish',
      summary:
        'The keys you tick are listed under your handle. Only their public halves are ever published. Publishing with none ticked removes them all.',
      apps: 'desktop',
    },
  },
)

/**
 * Folder sync is the alternative for someone who is not logged in, and the place text states that
 * condition. The passphrase has a different role on each device: the first one sets it, and later
 * ones must repeat it to join. Its minimum is 12 characters, so one of 11 is too short here
 * although it would do for an account password. The place names desktop and Android, but
 * folderSync.turnOff alone is marked for desktop. Turning sync off deletes nothing on either side,
 * which its text must keep saying.
 */
export const folderSync = section(
  'Sync through a folder',
  'Settings › Account & Sync › Sync through a folder, when not logged in (desktop and Android)',
  {
    'folderSync.folder': {
      label: 'Folder',
      summary:
        'A folder that something you already use carries to your other devices: Dropbox, OneDrive, iCloud Drive, Syncthing, a network share, or a sync app on a phone. The app makes a “Velmarch Sync” folder in it and writes only encrypted files there. Point every device at the same folder.',
      example: '~/Dropbox',
      caution:
        'Choose a folder that only you can open. Anyone with the files and the sync passphrase can read your hosts and keys.',
      learnMore: 'docs/folder-sync.md',
    },
    'folderSync.passphrase': {
      label: 'Sync passphrase',
      summary:
        'Encrypts everything the app writes to the folder, at least 12 characters. The first device sets it; each other device asks for it once, when you turn folder sync on there.',
      caution: 'Nobody can recover it. Devices that already sync keep working without it, but a new one cannot join.',
      learnMore: 'docs/folder-sync.md',
    },
    'folderSync.confirmPassphrase': {
      label: 'Confirm sync passphrase',
      summary: 'The same passphrase again, to catch a typo.',
    },
    'folderSync.turnOff': {
      label: 'Turn off',
      summary:
        'This device stops reading and writing the folder. Your hosts, keys and settings stay here as they are, and the folder keeps its files for your other devices.',
      apps: 'desktop',
    },
  },
)
