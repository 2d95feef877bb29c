import type { SecretName } from '#store/stored-names'

/** The names of the local secrets that hold the credentials of a cloud host group. */
export function cloudCredentialSecretNames(groupId: string): SecretName[] {
  return ['accessKeyId', 'secretAccessKey', 'sessionToken'].map((field) => `cloud:aws:${groupId}:${field}` as const)
}
