import { invoke } from '../../../bridge.ts'
import { currentSettings } from '../../../state/settings.ts'
import { LOCAL } from '../../../workspace/files/targets.ts'
import { expandHome, pathProblem } from './typed-path.ts'

/** The folder for downloads from the settings. A path that is not absolute begins in the person's home folder. */
export async function downloadFolder(): Promise<string | null> {
  const typed = currentSettings()['sftp.downloadDir']?.trim()
  if (!typed) return null
  const { path: home } = await invoke('fs.home', { target: LOCAL })
  return expandHome(pathProblem(typed) === 'relative' ? `~/${typed}` : typed, home)
}
