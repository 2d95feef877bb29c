/** A regular file of the shared folder. */
export interface FolderEntry {
  name: string
  size: number
  modifiedAt: number
}

/** The files of a folder that another program syncs between the devices. */
export interface FolderIo {
  list(): Promise<FolderEntry[]>
  /** Reads from this position on, and less than `length` only at the end of the file. */
  read(name: string, position: number, length: number): Promise<Uint8Array>
  /** Writes the whole file or nothing. Replaces an existing file. */
  write(name: string, bytes: Uint8Array): Promise<void>
  /** Does nothing if the file no longer exists. */
  remove(name: string): Promise<void>
}
