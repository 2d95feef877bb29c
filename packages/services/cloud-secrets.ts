/** The local secrets in which a cloud host group's credentials are kept. */
export function cloudCredentialSecretNames(groupId: string): string[] {
  return ['accessKeyId', 'secretAccessKey', 'sessionToken'].map((field) => `cloud:aws:${groupId}:${field}`)
}
