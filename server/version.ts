import { isSemver } from '#core-model/semver'

/** The version in a client's name, such as "velmarch-desktop/1.2.0". */
export function versionOf(client: string | null | undefined): string | null {
  const version = client?.split('/').at(-1)
  return isSemver(version) ? version : null
}
