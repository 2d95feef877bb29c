/*
 * Manages the tokens of the command line tool and reports its status. Creating a token is the only
 * step with logic here, because a token for files needs a prepared folder first.
 */
import { join } from 'node:path'
import { prepareTokenFolder } from '#cli/bridge/token-folder'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

export function registerCliHandlers(router: Router, { cli, options }: AppContainer, shell: ShellDeps): void {
  const defaultFolder = () => join(options.downloadsDir(), 'Velmarch')

  router.handle('cli.tokens.list', () => cli.tokens.list())
  router.handle('cli.tokens.create', async ({ folder, ...token }) => {
    // Without the `sftp` scope a requested folder is dropped, as `token` no longer contains it.
    if (!token.scopes.includes('sftp')) return cli.tokens.create(token)
    const others = (await cli.tokens.list()).flatMap((view) => view.folder ?? [])
    const where = { home: options.home, platform: options.platform, env: process.env }
    // Tokens without a folder add nothing to this list. The default folder is in it even if no
    // token uses it yet.
    const known = [...others, defaultFolder()]
    return cli.tokens.create({
      ...token,
      folder: await prepareTokenFolder(folder ?? defaultFolder(), { ...where, known }),
    })
  })
  router.handle('cli.tokens.revoke', ({ id }) => cli.tokens.revoke(id))
  router.handle('cli.status', () => ({ ...shell.cli.status(), defaultFolder: defaultFolder() }))
  router.handle('cli.take', () => cli.take())
}
