import { run } from './private-desktop.ts'

/** Keys and pointer of the display itself, so that window manager and browser have their say. */
export async function xdo(...commands: (string | number)[]): Promise<void> {
  await run('xdotool', ...commands.join(' ').split(' '))
}

/** The titles of all windows that the window manager knows. */
export async function windowTitles(): Promise<string[]> {
  const ids = await windowIds()
  return Promise.all(ids.map((id) => run('xdotool', 'getwindowname', id).catch(() => '')))
}

/** The title of the window that has the keyboard. */
export function activeTitle(): Promise<string> {
  return run('xdotool', 'getactivewindow', 'getwindowname').catch(() => '')
}

/** A property of the window with this title, as xprop prints it. */
export async function windowProperty(title: string, name: string, ...options: string[]): Promise<string> {
  const id = (await windowIds())[(await windowTitles()).indexOf(title)]
  return run('xprop', '-id', String(id), ...options, name)
}

async function windowIds(): Promise<string[]> {
  return (await run('xprop', '-root', '_NET_CLIENT_LIST')).match(/0x\w+/g) ?? []
}
