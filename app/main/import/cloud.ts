import { CloudSyncService } from '#import/cloud/cloud-sync'
import type { ProfileContext } from '../context/context.ts'

/** Returns a getter for the service of the open profile. It throws like `context.app` before that has opened. */
export function createCloudSync(context: ProfileContext): () => CloudSyncService {
  let service: CloudSyncService | undefined
  const cloud = () => (service ??= new CloudSyncService(context.app.entities.by('device'), context.options.fetch))
  context.on('opened', () => cloud().startAutoRefresh())
  context.onClose('services', () => service?.dispose())
  return cloud
}
