const KEY_LINE =
  /^(?:ssh-(?:ed25519|rsa|dss)|ecdsa-sha2-nistp\d+|sk-(?:ssh-ed25519|ecdsa-sha2-nistp256)@openssh\.com)\s+[A-Za-z0-9+/=]+(?:\s|$)/

/** Whether a text begins with an OpenSSH public key. Certificates do not count. */
export function isPublicKeyLine(text: string): boolean {
  return KEY_LINE.test(text.trim())
}

/** The type and the key without the comment, for comparing keys. */
export function publicKeyBody(line: string): string {
  return line.trim().split(/\s+/).slice(0, 2).join(' ')
}
