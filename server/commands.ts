import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { deleteLostAccount } from './accounts/deletion.ts'
import { dropTwoFactor } from './accounts/two-factor.ts'
import { emailKey } from './accounts/users.ts'
import { backUp } from './backup.ts'
import type { ServerConfig } from './config.ts'
import { Database, DATABASE_FILE } from './database.ts'

type Command = (database: Database, userId: string) => unknown

/** For people who are locked out. Each takes an email address, and works while the server runs. */
const COMMANDS: Partial<Record<string, Command>> = {
  'two-factor-off': (database, userId) => dropTwoFactor({ database }, userId),
  'passkeys-off': (database, userId) => database.run('DELETE FROM passkeys WHERE user_id = ?', userId),
  'delete-account': (database, userId) => {
    const teams = database.all<{ name: string }>(
      'SELECT name FROM teams JOIN members ON team_id = id WHERE user_id = ?',
      userId,
    )
    if (teams.length > 0)
      throw new Error(`The account must first leave these teams: ${teams.map(({ name }) => name).join(', ')}`)
    deleteLostAccount({ database, now: Date.now }, userId)
  },
}

const USAGE = `Usage: npm run server -- backup /a/folder
       npm run server -- ${Object.keys(COMMANDS).join('|')} somebody@example.com`

/** Carries out a command of whoever runs the server. Returns what to tell them. */
export function carryOut({ data }: ServerConfig, [name = '', target = '']: readonly string[]): string {
  const command = COMMANDS[name]
  if (!target || (name !== 'backup' && !command)) throw new Error(USAGE)
  const path = join(data, DATABASE_FILE)
  if (!existsSync(path))
    throw new Error(`There is no server data in ${data}. Are you logged in as the user that runs the server?`)
  if (!command) return `The backup is in ${backUp(data, resolve(target))}`
  const database = new Database(path)
  try {
    const user = database.get<{ id: string }>('SELECT id FROM users WHERE email_key = ?', emailKey(target))
    if (!user) throw new Error(`There is no account with the address ${target}`)
    database.transaction(() => command(database, user.id))
    return `Done: ${name} ${target}`
  } finally {
    database.close()
  }
}
