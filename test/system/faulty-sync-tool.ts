import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

type Random = (below: number) => number

/**
 * Synchronizes folders like a poor sync tool: late, in any order, half a file at a time, some files twice, and some
 * under another name after which the original is deleted. It loses no data.
 */
export class FaultySyncTool {
  readonly #folders: readonly string[]
  readonly #random: Random
  /** The folders that have the complete file, by file name. If it is missing in one of them, it was deleted there. */
  readonly #whole = new Map<string, Set<string>>()
  #names = 0

  constructor(folders: readonly string[], random: Random) {
    this.#folders = folders
    this.#random = random
  }

  /** Copies some of the new files, incompletely or in the wrong order. */
  async copySome(): Promise<void> {
    for (const { bytes, to, name } of await this.#missing()) {
      const fate = this.#random(12)
      if (fate < 5) continue
      if (fate < 7) {
        await writeFile(join(to, name), bytes.subarray(0, this.#random(bytes.length)))
        continue
      }
      await this.#arrive(bytes, to, name)
      if (fate === 7) await writeFile(join(to, this.#nameLike(name)), bytes)
      if (fate === 8) await rename(join(to, name), join(to, this.#nameLike(name)))
    }
  }

  /** Copies everything correctly. */
  async copyAll(): Promise<void> {
    for (;;) {
      const missing = await this.#missing()
      if (missing.length === 0) return
      for (const { bytes, to, name } of missing) await this.#arrive(bytes, to, name)
    }
  }

  /** Like sync tools do it: with a number before the extension. */
  #nameLike(name: string): string {
    return `${name.slice(0, 24)} (${this.#names++}).vlsync`
  }

  async #arrive(bytes: Uint8Array, to: string, name: string): Promise<void> {
    await writeFile(join(to, name), bytes)
    this.#whole.get(name)!.add(to)
  }

  async #missing(): Promise<{ bytes: Uint8Array; to: string; name: string }[]> {
    const present = new Map<string, Set<string>>()
    for (const folder of this.#folders) {
      await mkdir(folder, { recursive: true })
      present.set(folder, new Set((await readdir(folder)).filter((name) => !name.startsWith('.'))))
    }
    for (const [name, holders] of this.#whole) {
      if (holders.values().every((folder) => present.get(folder)!.has(name))) continue
      this.#whole.delete(name)
      for (const folder of this.#folders) {
        await rm(join(folder, name), { force: true })
        present.get(folder)!.delete(name)
      }
    }
    const missing = new Map<string, { bytes: Uint8Array; to: string; name: string }>()
    for (const [from, names] of present)
      for (const name of names) {
        const holders = this.#whole.get(name) ?? new Set([from])
        this.#whole.set(name, holders)
        if (!holders.has(from)) continue
        // A device may just be deleting it.
        const bytes = await readFile(join(from, name)).catch(() => undefined)
        for (const to of this.#folders) if (bytes && !holders.has(to)) missing.set(join(to, name), { bytes, to, name })
      }
    return [...missing.values()]
  }
}
