import { run } from './private-desktop.ts'

/** Sends keys and pointer events through the display, so that they pass the window manager and the browser. */
export async function xdo(...commands: (string | number)[]): Promise<void> {
  await run('xdotool', ...commands.join(' ').split(' '))
}

/** The titles of all windows in the window manager's list. */
export async function windowTitles(): Promise<string[]> {
  const ids = await windowIds()
  return Promise.all(ids.map((id) => run('xdotool', 'getwindowname', id).catch(() => '')))
}

/** The title of the focused window. */
export function activeTitle(): Promise<string> {
  return run('xdotool', 'getactivewindow', 'getwindowname').catch(() => '')
}

/** A property of the window with this title, in the format of xprop. */
export async function windowProperty(title: string, name: string, ...options: string[]): Promise<string> {
  const id = (await windowIds())[(await windowTitles()).indexOf(title)]
  return run('xprop', '-id', String(id), ...options, name)
}

async function windowIds(): Promise<string[]> {
  return (await run('xprop', '-root', '_NET_CLIENT_LIST')).match(/0x\w+/g) ?? []
}
