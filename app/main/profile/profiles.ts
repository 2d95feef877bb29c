/*
 * Keeps the list of profiles in one JSON file and works out the folder of each. The list is read
 * at first need and then shared in memory as a promise. Changes go through one queue: each takes
 * the current list, writes the whole file and only then replaces the one in memory. A list that
 * cannot be read counts as empty, and the default profile is added whenever it is missing, so
 * there is one to open in any case.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { ProfileId, ProfileName, ProfileView } from '#contract/ipc/views/profiles'
import { errorWithText } from '#core-model/error-text'
import { internalError, unlessMissing } from '#core-model/errors'
import { cutText } from '#core-model/text/cut-text'
import { TaskQueue } from '#core-model/task-queue'
import { writeWhole } from '../disk/write-whole.ts'
import { codeOf } from './failure.ts'
import { fileStamp, type ProfilePaths, profilePaths } from './paths.ts'

/**
 * The default profile counts too, which leaves room for 31 others.
 */
const MAX_PROFILES = 32
const DEFAULT_PROFILE = { id: 'default', name: 'Default', createdAt: 0 }

const ProfileList = z.object({ active: ProfileId, profiles: z.array(ProfileView.omit({ active: true })) })
type ProfileList = z.infer<typeof ProfileList>

/** The profiles of an installation, each in its own folder, and which one is active. */
export class ProfileManager {
  readonly #userData: string
  readonly #file: string
  readonly #clock: () => number
  readonly #changes = new TaskQueue()
  /**
   * A promise rather than the list itself, so that callers who come during the first read share
   * it.
   */
  #list: Promise<ProfileList> | undefined
  #isFileUnreadable = false

  constructor(userData: string, clock: () => number = Date.now) {
    this.#userData = userData
    this.#file = join(userData, 'profiles.json')
    this.#clock = clock
  }

  dirOf(id: string): string {
    // The default profile lives in the user data folder itself, beside profiles.json and the
    // folder of the others.
    return id === DEFAULT_PROFILE.id ? this.#userData : join(this.#userData, 'profiles', id)
  }

  async active(): Promise<string> {
    return (await this.#load()).active
  }

  async activePaths(): Promise<ProfilePaths> {
    return profilePaths(this.dirOf(await this.active()))
  }

  /** Later ones of the same name get a number, so that a person can tell them apart. */
  async list(): Promise<{ active: string; profiles: ProfileView[] }> {
    const { active, profiles } = await this.#load()
    const taken = new Set<string>()
    const numbered = profiles.map((profile) => {
      let { name } = profile
      // The cut to 58 leaves room for the number within 64 characters. Stored names stay as they
      // were given: Work, Work and "Work (2)" are listed as Work, "Work (2)" and "Work (2) (2)".
      for (let number = 2; taken.has(name); number++) name = `${cutText(profile.name, 58)} (${number})`
      taken.add(name)
      return { ...profile, name, active: profile.id === active }
    })
    return { active, profiles: numbered }
  }

  /** Does not open the new profile. */
  create(givenName: string): Promise<ProfileView> {
    // The queue covers the loading too: two calls that start from the same list would each save it
    // without the other's profile.
    return this.#changes.run(async () => {
      const { data: name } = ProfileName.safeParse(givenName)
      if (name === undefined) throw internalError('VALIDATION', 'A profile name must have 1 to 64 characters')
      const { active, profiles } = await this.#load()
      if (profiles.length >= MAX_PROFILES) throw errorWithText('LIMIT_profiles', { max: MAX_PROFILES })
      const profile = { id: this.#freeId(slug(name), profiles), name, createdAt: this.#clock() }
      // The folder comes before the entry. If saving fails, an unlisted folder remains, which
      // #freeId skips from then on.
      await mkdir(this.dirOf(profile.id), { recursive: true, mode: 0o700 })
      await this.#save({ active, profiles: [...profiles, profile] })
      // Taken from the list, where the new profile is last, because its name may have received a
      // number there.
      return (await this.list()).profiles.at(-1)!
    })
  }

  /** The caller opens the profile. */
  setActive(id: string): Promise<ProfilePaths> {
    return this.#changes.run(async () => {
      const { profiles } = await this.#load()
      if (!profiles.some((profile) => profile.id === id)) throw errorWithText('NOT_FOUND_record', { id })
      await this.#save({ active: id, profiles })
      return profilePaths(this.dirOf(id))
    })
  }

  #load(): Promise<ProfileList> {
    return (this.#list ??= this.#read().then(withDefault))
  }

  async #read(): Promise<ProfileList> {
    try {
      return ProfileList.parse(JSON.parse(await readFile(this.#file, 'utf8')))
    } catch (error) {
      // Nothing here may prevent the start: the default profile opens.
      this.#isFileUnreadable = codeOf(error) !== 'ENOENT'
      // Invalid JSON and a list of the wrong shape end here as well, not just a failed read.
      return { active: DEFAULT_PROFILE.id, profiles: [] }
    }
  }

  async #save(list: ProfileList): Promise<void> {
    // The unreadable file may list profiles that somebody wants back.
    if (this.#isFileUnreadable)
      await unlessMissing(rename(this.#file, `${this.#file}.unreadable-${fileStamp(this.#clock())}`))
    // Reached only when the old file is out of the way. If renaming throws, the flag stays set and
    // nothing is overwritten.
    this.#isFileUnreadable = false
    await writeWhole(this.#file, JSON.stringify(list, null, 2))
    // After the write, so that a failed one leaves the former list in use.
    this.#list = Promise.resolve(list)
  }

  /** Skips existing folders: one that is not in the list still holds somebody's data. */
  #freeId(base: string, profiles: ProfileList['profiles']): string {
    const isTaken = (id: string) => profiles.some((profile) => profile.id === id) || existsSync(this.dirOf(id))
    let id = base
    for (let number = 2; isTaken(id); number++) id = `${base}-${number}`
    return id
  }
}

function withDefault({ active, profiles }: ProfileList): ProfileList {
  const has = (wanted: string) => profiles.some(({ id }) => id === wanted)
  // An active id without an entry falls back to the default in memory; the file changes with the
  // next save.
  return {
    active: has(active) ? active : DEFAULT_PROFILE.id,
    profiles: has(DEFAULT_PROFILE.id) ? profiles : [DEFAULT_PROFILE, ...profiles],
  }
}

function slug(name: string): string {
  const plain = name
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
  // The result is a folder name, so nothing but a-z, 0-9 and hyphens gets through: "../.." becomes
  // a single hyphen, then nothing, then "profile".
  return plain.replace(/^-|-$/g, '').slice(0, 40) || 'profile'
}
