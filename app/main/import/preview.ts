/*
 * Reads the source that a request names, lets the importer turn it into a preview, and adds a
 * warning for each path that was refused. The guard has to exist before the importer runs, because
 * the importer reads and lists further files only through it. While it does so, the guard collects
 * refused and outside paths in two sets, so `withUnread` can use them only after the preview has
 * resolved.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { InvokeInput } from '#contract/ipc/invoke'
import { errorWithText } from '#core-model/error-text'
import type { ImportPreview } from '#core-model/records/import-records'
import type { ImportInput } from '#services/context'
import type { ProfileContext } from '../context/context.ts'
import { expandHome } from '../disk/read-chosen.ts'
import { readPuttySessions } from './putty-registry.ts'
import { guardedImportReader, type ImportGuard, isOwnKnownHosts, readIniFolder, readText } from './readers.ts'

type Request = InvokeInput<'import.preview'>

/** Includes passwords and private keys, which the channel's schema removes before the window gets it. */
export async function previewImport(
  { app, options }: ProfileContext,
  request: Request,
  signal?: AbortSignal,
): Promise<ImportPreview> {
  const { home, platform } = options
  const { kind, mapping, allowFiles: allow } = request
  const path = request.registry ? undefined : request.path
  const importPath = path && resolve(expandHome(path, home))
  const guard = guardedImportReader({ home, platform, importPath, allow })
  const input = { ...(await readSource(request, importPath, platform, signal)), path, mapping, glob: guard.glob }
  const { readFile, outside } = guard
  const isOwn = path !== undefined && isOwnKnownHosts(path, home)
  return withUnread(await app.importer.preview(kind, input, { readFile, outside, isOwn, signal }), guard)
}

async function readSource(
  request: Request,
  path: string | undefined,
  platform: string,
  signal: AbortSignal | undefined,
): Promise<ImportInput> {
  const { kind, content, files, registry } = request
  // The registry wins over content, and content over a path. Empty content still counts as
  // content, so the path is then not read.
  if (registry) return { content: await readPuttySessions(platform), files }
  if (content !== undefined || !path) return { content: content ?? '', files }
  // Files of the request are spread last, so they replace those from the folder with the same
  // relative path.
  if (kind === 'securecrt' && (await stat(path)).isDirectory())
    return { content: '', files: { ...(await readIniFolder(path, signal)), ...files } }
  return { content: await readText(path, platform), files }
}

function withUnread(preview: ImportPreview, { refused, outside }: ImportGuard): ImportPreview {
  const unread = [...refused].map((path) => ({ file: path, ...errorWithText('IMPORT_unread', { path }).toJSON() }))
  const draft = { ...preview.draft, warnings: [...preview.draft.warnings, ...unread] }
  // Without outside files the property is absent, not an empty list.
  return { ...preview, draft, ...(outside.size > 0 && { outsideFiles: [...outside] }) }
}
