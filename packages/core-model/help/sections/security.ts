/*
 * Holds the help for locking the app and for the security settings. The first section covers the
 * forms and screens where a code is typed, the second the switches and times that decide when
 * locking and clearing happen. Both are built once at module load and share no state. Only the
 * auto-lock and clipboard times are looked up from the settings; the other limits are written into
 * the sentences and must be kept in step by hand.
 */
import { range, setting, settingDefaultNum } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * The rule for a code that encrypts data, at least 8 characters and not digits only, stands in
 * both appLock.new and lock.createPassphrase, so a change to it needs both texts. A code that only
 * locks the app needs 4. The wait on the lock screen doubles: 30 seconds at first, then 60, then
 * 120. The alternative labels cover the PIN wording of the same fields, so one entry serves both.
 * Biometric unlock asks for the current PIN first because that PIN is what gets stored and read
 * back after a successful check.
 */
export const lockForms = section('App lock', 'Settings › Security › App lock; the lock screen', {
  'appLock.current': {
    label: 'Current PIN or passphrase',
    summary: 'The code that unlocks the app now. You need it to change the code or to turn the lock off.',
    altLabels: ['Current PIN'],
  },
  'appLock.new': {
    label: 'New PIN or passphrase',
    summary:
      'The code that opens the app, at least 4 characters. On a computer without a system keychain it also encrypts your data, and needs at least 8 characters, not digits only. With a code set, the app starts locked and locks again when idle. Locking hides the app; your sessions keep running.',
    caution:
      'A forgotten code cannot be recovered: only a salted hash of it is stored (a phone with fingerprint or face unlock also keeps the PIN in its secure storage). Wrong tries make the app wait longer and longer.',
    altLabels: ['New PIN'],
  },
  'appLock.confirm': {
    label: 'Confirm',
    summary: 'The same code again, to catch a typo.',
    altLabels: ['Confirm PIN'],
  },
  'appLock.biometric': {
    label: 'Unlock with fingerprint or face',
    summary:
      "Opens the app with the phone's fingerprint or face check instead of the PIN. Type your current PIN first, then turn this on.",
    default: 'Off.',
    caution:
      "The PIN is then kept in the phone's secure storage and read after a successful check. Turning this or the lock off removes it.",
    apps: 'mobile',
  },
  'lock.code': {
    label: 'PIN',
    summary: 'The PIN or passphrase you chose on this device. Your sessions keep running while the app is locked.',
    caution: 'After 5 wrong tries the app makes you wait, 30 seconds at first and twice as long each time.',
    altLabels: ['Passphrase'],
  },
  'lock.createPassphrase': {
    label: 'New passphrase',
    summary:
      'Everything the app saves is encrypted with a random key, which the system keychain normally keeps. This computer has no keychain the app trusts (no keyring, or only the unprotected “basic” store), so your passphrase encrypts that key instead. At least 8 characters, not digits only. You type it at each start. It is also the app lock: you can change it, but not turn it off.',
    caution: 'It cannot be recovered, and without it the data on this device cannot be opened.',
    apps: 'desktop',
  },
  'lock.confirmPassphrase': {
    label: 'Confirm passphrase',
    summary: 'The same passphrase again, to catch a typo.',
    apps: 'desktop',
  },
})

/**
 * In both looked-up times 0 is a special value that switches the feature off, not a very short
 * wait, so the text names it right after the range. The credentials switch is keyed under
 * settings.sync although it is listed here, so a key's prefix does not tell its section. For the
 * leaked-password check, 5 hexadecimal characters give 16^5 = 1,048,576 possible prefixes; the
 * service sees only which group the hash falls in, and the exact match is made on the device.
 */
export const settingsSecurity = section('Settings: Security', 'Settings › Security', {
  'settings.security.autoLockMinutes': {
    summary: `With an app lock set, the app locks after this long without use; only what you do counts, not what a host prints. Sessions keep running behind the lock. ${range(setting('security.autoLockMinutes'))} minutes; 0 turns auto-lock off.`,
    default: `${settingDefaultNum('security.autoLockMinutes')} minutes.`,
  },
  'settings.security.lockOnSleep': {
    summary:
      'With an app lock set, the app locks when the computer sleeps or its screen is locked. On mobile it locks as soon as you leave the app.',
    default: 'On.',
    altLabels: ['Lock when backgrounded'],
  },
  'settings.security.clipboardClearSec': {
    summary: `After you copy a password or another secret from the app, the clipboard is emptied after this long, or when the app closes, if it still holds that secret. ${range(setting('security.clipboardClearSec'))} seconds; 0 never clears it.`,
    default: `${settingDefaultNum('security.clipboardClearSec')} seconds.`,
    caution:
      '“Never” leaves secrets on the clipboard, where other apps and clipboard managers can read them. On desktop a copied private key is cleared within 60 seconds regardless.',
  },
  'settings.sync.syncCredentials': {
    summary:
      'Whether the private keys, identities, certificates and saved passwords of your personal vault travel to your other devices, encrypted, through your server. Team vaults always sync. Kept per device.',
    default: 'On.',
    caution:
      'With this off, the keys and passwords you save here exist on this device only, and are gone with it. Your other devices go on syncing those they already have.',
  },
  'settings.security.leakedPasswordCheck': {
    summary:
      'Looks a new account password up in known data breaches. Only the first 5 characters of its hash are sent to the Pwned Passwords service, which answers with every breached hash that starts that way. The comparison happens on this device, and the password never leaves it. A match only warns you.',
    default: 'Off.',
  },
  'settings.security.blockScreenshots': {
    summary:
      'On Android, blocks screenshots and screen recording everywhere in the app and blanks its preview in the app switcher. A private key being imported, the recovery kit and the lock screen are protected even with this off.',
    default: 'Off.',
    apps: 'mobile',
  },
})
