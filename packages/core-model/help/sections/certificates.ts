/*
 * Explains SSH certificates from three sides: attaching one that was issued elsewhere, signing
 * them with a key from the keychain, and fetching them from a step-ca server. Each side is one
 * section call and one exported constant, created when the module loads. The same terms return
 * with different meanings, so the id prefix matters more than the label. Principals, for example,
 * are read from the certificate under cert, chosen by the signer under caSign, and merely
 * requested under stepCa, where the authority decides. Texts about one of them should not be
 * reused for another.
 */
import { section } from '../entry.ts'

/**
 * Pasting the certificate comes first, because the other details are read from it and the matching
 * key is then chosen when the keychain has it. The fields describe what the authority signed, so
 * editing them cannot widen it: a server judges the signed certificate, and adding an account name
 * here grants no login. An empty date has a different meaning on each side, no start for
 * cert.validAfter and no expiry for cert.validBefore. Only the certificate and key entries leave
 * out the desktop mark; the seven detail fields carry it.
 */
export const certificateEditor = section('Certificate', 'Keychain › Certificates › Attach certificate', {
  'cert.certificate': {
    label: 'Certificate',
    summary:
      "An SSH certificate is a public key signed by your organisation's certificate authority. Servers that trust the authority accept it without the key being installed on each. Paste the contents of the -cert.pub file; its details are read from it.",
    example: 'ssh-ed25519-cert-v01@openssh.com AAAAIHNzaC1lZDI1…',
  },
  'cert.key': {
    label: 'Key',
    summary:
      "The private key the certificate was issued for. It is chosen for you when it is in the keychain, and the certificate is saved in that key's vault.",
  },
  'cert.type': {
    label: 'Type',
    summary:
      'A user certificate logs you in to servers; a host certificate identifies a server. It is read from the certificate: change it only when that could not be read.',
    default: 'User.',
    apps: 'desktop',
  },
  'cert.principals': {
    label: 'Principals',
    summary:
      'The account names the certificate is valid for, separated by commas. A server accepts it only for an account named here. Read from the certificate.',
    example: 'deploy, ubuntu',
    apps: 'desktop',
  },
  'cert.validAfter': {
    label: 'Valid after',
    summary:
      'When the certificate starts to work, in your local time; empty means it has no start. A certificate is offered to a server only while it is valid.',
    apps: 'desktop',
  },
  'cert.validBefore': {
    label: 'Valid before',
    summary: 'When the certificate expires, in your local time; empty means never. After that, servers refuse it.',
    apps: 'desktop',
  },
  'cert.serial': {
    label: 'Serial',
    summary:
      "The number the authority gave the certificate, read from it. The authority's administrator needs it to find or revoke the certificate.",
    apps: 'desktop',
  },
  'cert.keyIdField': {
    label: 'Key ID',
    summary:
      'The name the authority wrote into the certificate, which servers put in their logs. Read from the certificate.',
    apps: 'desktop',
  },
  'cert.caFingerprint': {
    label: 'CA fingerprint (SHA256)',
    summary:
      'The fingerprint of the authority that signed the certificate, read from it. Use it to check that it is the authority you expect.',
    apps: 'desktop',
  },
})

/**
 * Three prefixes mark three steps: ca turns a key into an authority, caSign issues a certificate,
 * and caTrust says which hosts to believe. The lifetimes nest. 8784 hours, which is 366 times 24,
 * caps the authority's limit, and that limit caps each certificate. Counting starts a minute
 * early, so an 8-hour certificate signed at 12:00 runs from 11:59 to 19:59. Forced command, source
 * address and extensions apply to user certificates only. Principals may be separated by commas or
 * spaces, but source addresses by commas alone. A /8 range must have zeros in its last 24 bits.
 */
export const certificateAuthority = section('Certificate authority', 'Keychain › a key › Certificate authority', {
  'ca.maxValidity': {
    label: 'Longest certificate (hours)',
    summary:
      'Makes this key a certificate authority that signs SSH certificates for other keys on this device. Its private key stays encrypted in the vault and is never sent to a host. This is the longest a certificate it signs may last; each can be shorter.',
    default: '168 hours (7 days); at most 8784 (366 days).',
    caution:
      "Anyone who can use this key can let anyone log in where the authority is trusted, and in a shared vault that is every member who can edit: keep it in a vault that only the right people can open. A key that hosts log in with cannot be an authority, and an authority's key is never put in a forwarded agent.",
    apps: 'desktop',
  },
  'caSign.subject': {
    label: 'Key to certify',
    summary:
      'The key the certificate is for. The certificate is saved with that key, and logging in with the key presents it from then on.',
    apps: 'desktop',
  },
  'caSign.type': {
    label: 'Certificate for',
    summary:
      'A user certificate logs a person in to servers that trust the authority (TrustedUserCAKeys). A host certificate tells clients that a server is the one it says it is (@cert-authority in known_hosts).',
    default: 'User.',
    apps: 'desktop',
  },
  'caSign.principals': {
    label: 'Principals',
    summary:
      'For a user certificate, the accounts it may log in as; for a host certificate, the names of the server. Separate them with commas or spaces.',
    example: 'deploy, ubuntu',
    caution: 'At least one. A principal has no spaces, commas, control characters or bidirectional-text controls.',
    apps: 'desktop',
  },
  'caSign.validity': {
    label: 'Valid for (hours)',
    summary:
      'How long the certificate works, counted from one minute before it is signed, for a server whose clock is a little behind. Short certificates need no revoking: they simply expire.',
    default: "8 hours; at most the CA's longest certificate.",
    apps: 'desktop',
  },
  'caSign.keyId': {
    label: 'Key ID',
    summary: 'A name written into the certificate. Servers put it in their logs when the certificate is used.',
    default: 'The name of the key it is for.',
    caution: "No control characters or bidirectional-text controls: they would change how the servers' logs read.",
    apps: 'desktop',
  },
  'caSign.forceCommand': {
    label: 'Forced command',
    summary:
      'When set, a login with the certificate runs only this command, whatever was asked for (force-command in OpenSSH). User certificates only.',
    default: 'None: any command.',
    example: '/usr/local/bin/backup --run',
    apps: 'desktop',
  },
  'caSign.sourceAddress': {
    label: 'Allowed from',
    summary:
      'When set, the certificate works only from these IP addresses or CIDR ranges, separated by commas (source-address in OpenSSH). User certificates only.',
    default: 'Empty: from anywhere.',
    example: '10.0.0.0/8,192.168.1.7',
    caution: 'Write a range as its network address and mask. Servers refuse a range with bits set past its mask.',
    apps: 'desktop',
  },
  'caSign.extensions': {
    label: 'Allows',
    summary:
      "What a session with the certificate may do: a terminal (pty), port forwarding, agent forwarding, X11 forwarding and the user's ~/.ssh/rc. Untick what it should not. User certificates only.",
    default: 'All five, as ssh-keygen gives.',
    apps: 'desktop',
  },
  'caSign.passphrase': {
    label: 'CA key passphrase',
    summary:
      "The authority's key is encrypted and its passphrase is not saved, so you type it to sign. It is used for this certificate only and not kept.",
    apps: 'desktop',
  },
  'caTrust.hostPattern': {
    label: 'Hosts it vouches for',
    summary:
      'The host names whose certificates from this authority you trust, written as in known_hosts, with wildcards and commas. A host that shows a certificate this authority signed for its name is then known without asking.',
    example: '*.example.com',
    caution:
      'The authority can then speak for every host the pattern covers, so name only those it should vouch for. In a shared vault a pattern that covers everything, such as * or *.*, is refused.',
    apps: 'desktop',
  },
})

/**
 * The order of the entries is the order of use. The address and root fingerprint come first,
 * because the server's root is checked before anything is sent and the provisioner list is loaded
 * from that server. The provisioner then decides how you prove who you are: a JWK one needs
 * stepCa.password, while an OIDC one opens the browser. That password opens the provisioner key on
 * this device and is not sent, unlike what its name may suggest. It also differs from
 * caSign.passphrase, which unlocks an authority's key kept in the vault.
 */
export const stepCa = section('Step CA', 'Keychain › a key › Step CA', {
  'stepCa.url': {
    label: 'CA address',
    summary:
      'The address of the step-ca server that gives this key short-lived SSH certificates. Only https is used (plain http only to this computer), and each answer is read up to 1 MiB.',
    example: 'https://ca.example.com',
    caution:
      'These settings decide where your sign-in goes. On a key in a vault that others can change, the app asks before this device first uses them, and after any change.',
    apps: 'desktop',
  },
  'stepCa.rootFingerprint': {
    label: 'Root fingerprint',
    summary:
      "The SHA-256 fingerprint of the authority's root certificate, as “step certificate fingerprint root_ca.crt” prints it. The app trusts this root alone: a server with another one is refused before anything is sent.",
    caution: "Get it from the authority's administrator over a channel you trust, not from the authority itself.",
    apps: 'desktop',
  },
  'stepCa.provisioner': {
    label: 'Provisioner',
    summary:
      'How the authority checks who you are: a JWK provisioner asks for its password, an OIDC provisioner opens your identity provider in the browser. Load the list from the authority, then choose one.',
    apps: 'desktop',
  },
  'stepCa.principals': {
    label: 'Principals',
    summary:
      'The accounts to ask the authority for, separated by commas or spaces. The authority decides which it grants.',
    example: 'deploy',
    apps: 'desktop',
  },
  'stepCa.password': {
    label: 'Provisioner password',
    summary:
      'The password of the JWK provisioner. On this device it opens the encrypted provisioner key that the authority hands out, to sign the request. It is used for this certificate only, and is never saved or sent.',
    caution:
      'Whoever has it can get a certificate for any principal the provisioner allows, on any key. On a team key, share it only with those who may.',
    apps: 'desktop',
  },
})
