/** The last element of a working folder, in either system's notation. */
export const folderName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? '/'
