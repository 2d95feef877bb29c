/** A regular file of the shared folder. */
export interface FolderEntry {
  name: string
  size: number
  modifiedAt: number
}

/** The files that folder sync keeps in a folder which another program carries between the devices. */
export interface FolderIo {
  list(): Promise<FolderEntry[]>
  read(name: string): Promise<Uint8Array>
  /** The whole file or none; a file of this name is replaced. */
  write(name: string, bytes: Uint8Array): Promise<void>
  /** Nothing happens when it is gone already. */
  remove(name: string): Promise<void>
}
