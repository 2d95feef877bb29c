// Paths may be of any system, so the separator is derived from the path itself. Never normalized, since ".." may follow
// a link.

const DRIVE = /^[a-z]:$/i

export const separatorOf = (path: string): '/' | '\\' => (path.includes('\\') && !path.includes('/') ? '\\' : '/')

export function basename(path: string): string {
  const trimmed = withoutEndSeparator(path)
  return trimmed.slice(trimmed.lastIndexOf(separatorOf(path)) + 1) || trimmed
}

export function joinPath(folder: string, name: string): string {
  const separator = separatorOf(folder)
  return folder.endsWith(separator) ? folder + name : folder + separator + name
}

/** The parent of a root is the root itself. */
export function parentPath(path: string): string {
  const separator = separatorOf(path)
  const trimmed = withoutEndSeparator(path)
  const parent = DRIVE.test(trimmed) ? trimmed : trimmed.slice(0, Math.max(0, trimmed.lastIndexOf(separator)))
  return parent === '' || DRIVE.test(parent) ? parent + separator : parent
}

function withoutEndSeparator(path: string): string {
  return path.length > 1 && path.endsWith(separatorOf(path)) ? path.slice(0, -1) : path
}
