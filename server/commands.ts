import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { deleteLostAccount } from './accounts/deletion.ts'
import { dropTwoFactor } from './accounts/two-factor.ts'
import { emailKey } from './accounts/users.ts'
import type { ServerConfig } from './config.ts'
import { Database } from './database.ts'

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
      throw new Error(
        `The account is still in these teams, and has to leave first: ${teams.map(({ name }) => name).join(', ')}`,
      )
    deleteLostAccount({ database, now: Date.now }, userId)
  },
}

/** Carries out a command of whoever runs the server. Returns what to tell them. */
export function carryOut({ data }: ServerConfig, [name = '', email = '']: readonly string[]): string {
  const command = COMMANDS[name]
  if (!command || !email)
    throw new Error(`Usage: npm run server -- ${Object.keys(COMMANDS).join('|')} somebody@example.com`)
  const path = join(data, 'velmarch.db')
  if (!existsSync(path)) throw new Error(`There is no server's data in ${data}`)
  const database = new Database(path)
  try {
    const user = database.get<{ id: string }>('SELECT id FROM users WHERE email_key = ?', emailKey(email))
    if (!user) throw new Error(`There is no account of ${email}`)
    database.transaction(() => command(database, user.id))
    return `Done: ${name} ${email}`
  } finally {
    database.close()
  }
}
