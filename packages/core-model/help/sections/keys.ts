/*
 * Holds the help texts for the Keychain: saved identities, and the private keys that are
 * generated, imported, loaded from a security key, exported or installed on servers. Each section
 * maps field ids to their wording, as in the other help sections. The passphrase and PIN entries
 * look alike but promise different things about what is saved and when it is asked for, so a
 * sentence should not be copied from one to another unchecked. Where the desktop and mobile apps
 * behave differently, the text says so or the entry carries an apps value.
 */
import { section } from '../entry.ts'

/**
 * On desktop an empty password field keeps the saved password, so emptying it cannot delete
 * anything. That is why identity.removePassword exists as a separate, desktop entry, and it takes
 * effect on saving. The host editor works the other way round: there an emptied password means “no
 * password”. Do not share the wording between the two. Keys are offered from the same vault only,
 * which matches the rule stated in key.vault.
 */
export const identityEditor = section('Identity', 'Keychain › Identities › New identity', {
  'identity.label': {
    label: 'Label',
    summary:
      'The name of the identity in your list. An identity is a login (username, password, key) that you save once and reuse for many hosts.',
    example: 'deploy-production',
  },
  'identity.username': {
    label: 'Username',
    summary: 'The account name on the servers that use this identity.',
    example: 'deploy',
  },
  'identity.password': {
    label: 'Password',
    summary:
      "The account's password, if it logs in with one; leave it empty for a login by key only. On desktop a saved password is never shown again: an empty field keeps it, and a new one replaces it.",
    default: 'None.',
    caution:
      'The password is stored in the vault and syncs with it. In your personal vault, it stays on this device while Settings › Security › “Sync keys and identities” is off.',
    altLabels: ['New password'],
  },
  'identity.removePassword': {
    label: 'Remove the saved password',
    summary:
      "Deletes the identity's saved password when you save. Hosts that use the identity then log in with its key or ask for a password.",
    default: 'Off.',
    apps: 'desktop',
  },
  'identity.key': {
    label: 'Key',
    summary: 'The private key this identity logs in with. Only keys of the same vault are offered.',
    default: 'No key.',
    altLabels: ['Key (optional)'],
  },
})

/**
 * The type chosen first decides which entries matter: the size applies to RSA and ECDSA, while
 * application, touch, PIN and storing the key belong to the security key types. The ECDSA size 521
 * is correct and not a slip for 512, since it names the P-521 curve. The default “ssh:” has no
 * full stop because a dot would read as part of the value. A stored key is identified by
 * application and user name together: ssh:work with alex twice leaves one key, while ssh:work and
 * ssh:home with alex leave two. The user name limit counts bytes, so accented letters use it up
 * faster.
 */
export const keyGenerate = section('Generate a key', 'Keychain › Keys › Generate', {
  'keygen.type': {
    label: 'Type',
    summary:
      'The kind of key pair. Ed25519 is short, fast and accepted by every current server; choose ECDSA or RSA only for a server that demands it. The “security key” types keep the private half on a FIDO2 security key (by USB, or NFC on a phone), which has to be present to log in. Every FIDO2 key can make ECDSA, most newer ones also Ed25519.',
    default: 'Ed25519.',
    learnMore: 'docs/hardware-keys.md',
    altLabels: ['Key type'],
  },
  'keygen.bits': {
    label: 'Size',
    summary:
      'The length of the key in bits; longer is stronger and slower. RSA takes 2048, 3072 or 4096, ECDSA 256, 384 or 521.',
    default: 'RSA 4096, ECDSA 256.',
    apps: 'desktop',
  },
  'keygen.application': {
    label: 'Application',
    summary:
      'The name under which the security key files the credential. It must start with “ssh:”. Change it only to keep several SSH keys apart on one security key.',
    default: 'ssh:',
    example: 'ssh:work',
  },
  'keygen.requireTouch': {
    label: 'Require a touch for every login',
    summary: 'You touch the security key at every login, which proves that a person is there. Off, it signs silently.',
    default: 'On.',
    caution:
      "With this off the server must allow it too (no-touch-required on the key's line in authorized_keys), and nothing proves that a person was present.",
  },
  'keygen.verifyRequired': {
    label: "Require the security key's PIN or biometric",
    summary:
      "Every login also needs the security key's PIN or fingerprint, not just a touch. Meant for a key that would be dangerous if it were stolen with the device.",
    default: 'Off.',
  },
  'keygen.pin': {
    label: 'Security key PIN',
    summary:
      'The PIN of the security key, needed to create the credential when it has one. It is used once and not saved.',
    default: 'Empty.',
  },
  'keygen.resident': {
    label: 'Store the key on the security key',
    summary:
      'Keeps the key on the security key itself (a “resident” or “discoverable” key), so that you can load it on another computer or phone with Import from security key in Velmarch, or with ssh-keygen -K. It needs a security key with a PIN.',
    default: 'Off: the key file stays in this keychain and only works with the same security key.',
    caution: 'Anyone who has the security key and knows its PIN can load the key.',
    learnMore: 'docs/hardware-keys.md',
  },
  'keygen.user': {
    label: 'User name on the security key',
    summary:
      'A name under which the security key files a stored key, so that it can hold several SSH keys for the same application. A key with the same application and username replaces the one before it. At most 32 bytes.',
    default: 'Empty.',
    example: 'alex',
  },
  'keygen.label': {
    label: 'Label',
    summary: 'The name of the key in your list. Required, up to 256 characters.',
    example: 'Work laptop 2026',
  },
  'keygen.comment': {
    label: 'Comment',
    summary:
      "A note stored inside the public key. It shows in a server's authorized_keys file, so that an administrator can tell whose key it is.",
    default: 'Empty on desktop; “velmarch-mobile” on mobile.',
    example: 'alex@laptop',
  },
  'keygen.passphrase': {
    label: 'Passphrase',
    summary:
      'A password that encrypts the private key itself. It is not saved, and you are asked for it when the key is used. Leave it empty for a key that works without asking.',
    default: 'None.',
    caution:
      'There is no second field to confirm it and no way to recover it: a mistyped or forgotten passphrase makes the key useless.',
    altLabels: ['Passphrase (optional)'],
  },
})

/**
 * The passphrase here opens a key that is already encrypted, whereas the one in key generation
 * sets a new one. What happens to it afterwards differs by app, so both halves of the caution are
 * needed: desktop asks again at each use, mobile keeps it with the key. The label falls back in a
 * fixed order: with the comment deploy@laptop in a file called id_ed25519 the key is named
 * deploy@laptop, and without a comment id_ed25519.
 */
export const keyImport = section('Import a key', 'Keychain › Keys › Import', {
  'keyImport.privateKey': {
    label: 'Private key',
    summary:
      'An existing private key: choose its file, or paste it whole with its BEGIN and END lines. OpenSSH, PEM (PKCS#1, PKCS#8, SEC1) and PuTTY .ppk files are accepted; a .ppk is converted to OpenSSH. A .pub file chosen with it must be its matching public half.',
    caution:
      'Anyone who holds a private key can log in as its owner. Import only your own, and delete stray copies afterwards.',
    altLabels: ['Paste the private key'],
  },
  'keyImport.passphrase': {
    label: 'Passphrase',
    summary: 'Needed only when the key is encrypted, to read it.',
    caution:
      'Desktop does not keep it and asks again when the key is used. Mobile saves it with the key on the device, so the key then works without asking.',
    altLabels: ['Passphrase (if encrypted)'],
  },
  'keyImport.label': {
    label: 'Label',
    summary: "The name of the key in your list. Left empty, it takes the key's comment, or else the file name.",
  },
})

/**
 * The PIN is required here, while generating a key needs it only when the security key has one.
 * Its caution matters because the lock counts wrong tries in a row and the reset that clears it
 * also erases the stored keys. The passphrase is a separate secret: it encrypts the files saved on
 * this device, and does not replace the touch at login.
 */
export const keyLoad = section('Import from security key', 'Keychain › Keys › Import from security key', {
  'keyLoad.pin': {
    label: 'Security key PIN',
    summary: 'Reading the keys stored on a security key always needs its PIN. It is used once and not saved.',
    caution:
      'A few wrong PINs in a row lock the security key. A locked PIN can only be reset, which erases the keys stored on it.',
    learnMore: 'docs/hardware-keys.md',
  },
  'keyLoad.passphrase': {
    label: 'Passphrase for the key files',
    summary:
      'Optional. Encrypts the key files that Velmarch saves for the loaded keys; each login then asks for it as well as for the touch.',
    default: 'None.',
  },
})

/**
 * Four groups of ids share this section: exporting, naming and placing a key, hardware keys, and
 * installing on hosts. Export asks for the passphrase twice, unlike key generation, so a typo is
 * caught before the file is written. A key that already has its own passphrase is not offered this
 * field. Installing can be repeated: the first run appends one line to authorized_keys, and a
 * second run with the same key adds nothing. Hardware keys cannot be exported, so the export texts
 * do not apply to them.
 */
export const keyActions = section('Keys: export, rename, install, hardware', 'Keychain › a key', {
  'keyExport.passphrase': {
    label: 'Passphrase for the file (optional)',
    summary:
      'Encrypts the exported copy with this passphrase; the key kept in the app stays as it is. Offered only for a key that has no passphrase of its own.',
    default: 'None: the exported file is not encrypted.',
    caution: 'Without a passphrase, anyone who gets the file can log in as you.',
  },
  'keyExport.passphraseConfirm': {
    label: 'Confirm passphrase',
    summary: 'The same passphrase again, to catch a typo before the file is written.',
  },
  'key.vault': {
    label: 'Vault',
    summary:
      'The vault that the new item is saved in. Everyone with access to it can use the item, and only hosts of the same vault can log in with it.',
  },
  'key.rename': {
    label: 'Name',
    summary: 'The name of the key in your list. Renaming changes nothing on servers.',
    altLabels: ['Label'],
  },
  'hwKey.label': {
    label: 'Label',
    summary:
      "The name of the hardware key in your list. Its private half is created in this computer's secure hardware and can never be copied out, synced or exported.",
    apps: 'desktop',
  },
  'hwKey.requirePresence': {
    label: 'Ask for confirmation on every use',
    summary: 'The computer asks for your fingerprint, face or PIN each time the key logs in.',
    default: 'On.',
    apps: 'desktop',
  },
  'keyInstall.key': {
    label: 'Key',
    summary:
      "The key whose public half is added to the login account's authorized_keys file, so that the server accepts it from then on. The private half is not sent, and a key that is already there is not added twice.",
  },
  'keyInstall.hosts': {
    label: 'Hosts',
    summary:
      'The servers to add the key to. The app logs in to each the usual way, creates ~/.ssh and authorized_keys when they are missing and appends one line. Nothing already in the file is changed.',
  },
})
