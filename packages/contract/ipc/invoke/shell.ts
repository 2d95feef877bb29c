import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { MenuNode } from '../views/menu.ts'
import { TitleBarLook, WindowChromeView, WindowControlAction, WindowResizeDrag } from '../views/window.ts'

const Enabled = z.object({ enabled: z.boolean() })
const SaveDialog = z.object({
  title: z.string().optional(),
  defaultPath: z.string().optional(),
  /** Extensions without a dot. */
  filters: z.array(z.object({ name: z.string(), extensions: z.array(z.string()) })).optional(),
})

/** General functions of the application. */
export const shellInvokes = {
  'app.info': {
    in: Nothing,
    out: z.object({
      version: z.string(),
      platform: z.string(),
      /** Null until the core has started. */
      coreVersion: z.string().nullable(),
      capabilities: z.array(z.string()),
    }),
  },
  'app.relaunch': { in: Nothing, out: Nothing },
  'app.menu': { in: Nothing, out: z.array(MenuNode) },
  'app.menuRun': { in: z.object({ id: z.string() }), out: Nothing },
  'shell.openExternal': { in: z.object({ url: z.string() }), out: Nothing },
  'dialog.openFile': {
    in: SaveDialog.extend({
      startIn: z.enum(['downloads', 'ssh', 'knownHosts']).optional(),
      directory: z.boolean().optional(),
      multiSelections: z.boolean().optional(),
    }),
    out: z.object({ canceled: z.boolean(), paths: z.array(z.string()) }),
  },
  /** Afterwards, this window may write to the chosen path. */
  'dialog.saveFile': { in: SaveDialog, out: z.object({ canceled: z.boolean(), path: z.string().nullable() }) },
  /** Saves a text under the path that was chosen, in a new file that only this user can read. */
  'dialog.saveText': { in: z.object({ path: z.string(), text: z.string() }), out: Nothing },

  'window.new': { in: Nothing, out: z.object({ windowId: z.number() }) },
  /** Whether closing the window would lose something that was typed in it. */
  'window.setUnsaved': { in: z.object({ unsaved: z.boolean() }), out: Nothing },
  /** Asks the person before something is closed, if that ends what runs. */
  'window.mayClose': {
    in: z.object({ sessionIds: z.array(z.string()), sftpIds: z.array(z.string()) }),
    out: z.object({ mayClose: z.boolean() }),
  },
  /** Some platforms cannot exclude a window from screenshots. */
  'window.setContentProtection': { in: Enabled, out: z.object({ isProtected: z.boolean() }) },
  'window.chrome': { in: Nothing, out: WindowChromeView },
  'window.control': { in: z.object({ action: WindowControlAction }), out: Nothing },
  'window.resizeDrag': { in: WindowResizeDrag, out: Nothing },
  'window.setTitleBar': { in: TitleBarLook, out: Nothing },
  'window.setSystemTitleBar': { in: Enabled, out: Nothing },
} satisfies InvokeTable
