import { utf8 } from '#core-model/bytes'
import type { PlatformClipboard } from '#services/device/clipboard'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'

/** The desktop's clipboard in the form that a profile uses. */
export function platformClipboard(clipboard: DesktopShell['clipboard'], platform: string): PlatformClipboard {
  const writeText = (text: string) => clipboard.write({ 'text/plain': text })
  return {
    readText: () => clipboard.readText(),
    writeText,
    // If the system refuses the marks, the text is copied without them.
    writeSecretText: (text) =>
      clipboard.write({ 'text/plain': text, ...secretClipboardFormats(platform) }).catch(() => writeText(text)),
  }
}

/** The formats that tell the system's clipboard history and clipboard managers not to keep a text. */
function secretClipboardFormats(platform: string): Record<string, Uint8Array> {
  switch (platform) {
    case 'win32':
      return {
        ExcludeClipboardContentFromMonitorProcessing: new Uint8Array(4),
        CanIncludeInClipboardHistory: new Uint8Array(4),
        CanUploadToCloudClipboard: new Uint8Array(4),
      }
    case 'darwin':
      return { 'org.nspasteboard.ConcealedType': new Uint8Array() }
    case 'linux':
      return { 'x-kde-passwordManagerHint': utf8('secret') }
    default:
      return {}
  }
}
