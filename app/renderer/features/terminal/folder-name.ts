/** The last part of a working folder, with either separator. */
export const folderName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? '/'
