/*
 * Sends a sample request for each HTTP route as each kind of person and compares the answers with
 * the `ALLOWED` table. A person's refused requests go first and must leave the database as it was;
 * the allowed ones follow and may fail, but not for lack of rights. All people share one server,
 * team and vault, so changes add up from one person to the next and the order of people and routes
 * matters.
 */
import { DatabaseSync } from 'node:sqlite'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pathOf } from '#contract/api/route'
import { type HttpRouteId, httpRoutes, routes } from '#contract/api/routes'
import { DAY_MS } from '#core-model/expiry'
import { ErrorBody } from '#contract/api/values'
import { type Person, signUp, startAccountServer, type TestServer } from '../test/servers/account-server.ts'
import { sampleOf } from '../test/servers/api-samples.ts'
import { storeTeam } from '../test/servers/stored-team.ts'
import { LIMITS } from './config.ts'

/** In this order they try every request: the owner withdraws the offer and deletes the vault, so comes last. */
const PEOPLE = ['nobody', 'stranger', 'ended', 'viewer', 'editor', 'admin', 'offered', 'owner'] as const
type Who = (typeof PEOPLE)[number]

const SIGNED_IN: Who[] = ['stranger', 'ended', 'viewer', 'editor', 'admin', 'owner', 'offered']
/**
 * "ended" is still a member of the team: only the access to the vault has run out. That is why it
 * is missing from the rows for vault members and logs.
 */
const MEMBERS: Who[] = ['ended', 'viewer', 'editor', 'admin', 'owner', 'offered']

/** Who may send which requests. "*" matches the rest of a route id. */
const ALLOWED: [Who[], string[]][] = [
  [
    MEMBERS,
    [
      'teams.get',
      'teams.keys.list',
      'teams.statements.list',
      'teams.statements.resend',
      'teams.proposals.post',
      'teams.attestations.post',
    ],
  ],
  [
    ['admin', 'owner'],
    [
      'teams.statements.post',
      'teams.chain.get',
      'teams.invites.create',
      'teams.invites.list',
      'teams.invites.withdraw',
      'teams.members.remove',
      'teams.reportData.get',
      'teams.attestations.list',
      'teams.reports.exported',
      'teams.audit.export',
      'vaults.create',
      'vaults.members.grant',
      'vaults.members.revoke',
      'vaults.rotate',
      'vaults.delete',
    ],
  ],
  [
    ['owner'],
    [
      'teams.update',
      'teams.delete',
      'teams.transfer',
      'teams.transfer.cancel',
      'teams.audit.get',
      'teams.digest.get',
      'teams.digest.put',
      'teams.saml.get',
      'teams.saml.put',
      'teams.saml.delete',
      'teams.proposals.list',
      'teams.proposals.resolve',
      'teams.vaults.deleted',
      'vaults.update',
      'vaults.restore',
    ],
  ],
  [
    ['viewer', 'editor', 'owner'],
    ['vaults.members.list', 'logs.chunks.get'],
  ],
  [
    ['editor', 'owner'],
    ['logs.chunks.put', 'logs.delete'],
  ],
  [SIGNED_IN, ['account.*', 'auth.*', 'devices.*', 'sync.*', 'ws.*', 'users.keys.*', 'ai.complete', 'vaults.list']],
  [SIGNED_IN, ['teams.create', 'teams.list', 'teams.deleted', 'invites.accept']],
  [['offered'], ['teams.transfer.decline', 'teams.transfer.accept']],
]

/**
 * "account.*" is cut to "account." and matches by prefix. Without the star the id must be equal,
 * so "vaults.list" does not cover "vaults.members.list".
 */
const names = (text: string, id: string): boolean =>
  text.endsWith('*') ? id.startsWith(text.slice(0, -1)) : text === id

/**
 * Routes without authentication are open to everybody and need no row. For the others the first
 * matching row decides, and a route that no row names throws, so a new route fails the test until
 * somebody states its rights.
 */
function allowedFor(id: HttpRouteId): readonly Who[] {
  if (routes[id].auth === 'none') return PEOPLE
  const row = ALLOWED.find(([, ids]) => ids.some((text) => names(text, id)))
  if (!row) throw new Error(`nobody said who may ask ${id}`)
  return row[0]
}

/** Every sample request refers to the same team and vault. */
const SAMPLE_ID = String(sampleOf(routes['devices.revoke'].params.shape.id))

/** A valid request for each route. */
const requests = new Map(
  httpRoutes.map(([id, route]) => {
    // The defaults come before the spread, so a route that declares no params, query or body still
    // has all three keys.
    const { params, query, body } = { params: undefined, query: undefined, body: undefined, ...routes[id] }
    const named = Object(sampleOf(params))
    // Each ":name" in the path is replaced by the encoded sample value of that name.
    const path = pathOf(route).replace(/:(\w+)/g, (_, name) => encodeURIComponent(String(Reflect.get(named, name))))
    const search = Object.entries(Object(sampleOf(query))).map(([name, value]) => [name, String(value)])
    return [
      id,
      {
        address: `${path}?${new URLSearchParams(search).toString()}`,
        method: route.method,
        ...(body && { body: JSON.stringify(sampleOf(body)) }),
      },
    ]
  }),
)

/**
 * Returns null on success and otherwise the parsed error. Without a person, no authorization
 * header is sent.
 */
async function ask({ url }: TestServer, id: HttpRouteId, person: Person | undefined): Promise<ErrorBody | null> {
  const { address, ...request } = requests.get(id)!
  const answer = await fetch(url + address, {
    ...request,
    headers: {
      ...(request.body && { 'content-type': 'application/json' }),
      ...(person && { authorization: `Bearer ${person.token}` }),
    },
  })
  return answer.ok ? null : ErrorBody.parse(await answer.json())
}

/** The whole database, except for the times when devices were last seen. */
function stored({ data }: TestServer): string {
  // A second, read-only connection, so taking the snapshot cannot change what it compares.
  const database = new DatabaseSync(join(data, 'velmarch.db'), { readOnly: true })
  const tables = database.prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name <> 'devices'").all()
  const rows = tables.map(({ name }) => database.prepare(`SELECT * FROM ${String(name)}`).all())
  database.close()
  return JSON.stringify(rows)
}

test('every route is open to exactly the right people, and a refused request changes nothing', async () => {
  // "nobody" sends many requests from one address. With the usual limit, some could be refused for
  // their number instead of the missing session.
  const unlimited = { max: 10_000, withinMs: DAY_MS }
  const server = await startAccountServer({ limits: { ...LIMITS, anonymousCall: unlimited } })
  const people = new Map<Who, Person>()
  for (const who of SIGNED_IN) people.set(who, await signUp(server, who))
  const of = (who: Who) => people.get(who)!
  // "ended" lost access one millisecond ago. "admin" and "offered" are given no access to the
  // vault, which separates rights in the team from rights in the vault. Team and vault take the id
  // that the sample requests carry.
  storeTeam(
    server,
    of('owner'),
    [
      { person: of('ended'), access: 'edit', until: server.now() - 1 },
      { person: of('viewer'), access: 'view' },
      { person: of('editor'), access: 'edit' },
      { person: of('admin'), isAdmin: true },
      { person: of('offered') },
    ],
    { teamId: SAMPLE_ID, vaultId: SAMPLE_ID, offeredTo: of('offered').userId },
  )

  // Routes that end something come last. The offer cannot be accepted, because nobody has signed it.
  const last = ['vaults.delete', 'teams.transfer.accept', 'teams.transfer.decline', 'auth.logout']
  // `indexOf` gives -1 for a route that is not in `last`, so those compare as equal and keep their
  // order, while the listed ones get 0 to 3 and move to the end. "auth.logout" has 3 and comes
  // after everything else, because the person's token is of no use after it.
  const ids = httpRoutes.map(([id]) => id).toSorted((a, b) => last.indexOf(a) - last.indexOf(b))
  for (const who of PEOPLE) {
    const [allowed, refused] = [true, false].map((is) => ids.filter((id) => allowedFor(id).includes(who) === is))
    // Taken anew for each person, since the allowed requests of the previous one may have changed
    // the data.
    const before = stored(server)
    // Refused requests have to come before the allowed ones: after "auth.logout" the answer would
    // no longer be FORBIDDEN.
    for (const id of refused!)
      expect(await ask(server, id, people.get(who)), `${who}: ${id}`).toMatchObject(
        who === 'nobody'
          ? { code: 'UNAUTHORIZED' }
          : { code: 'FORBIDDEN', message: 'You do not have permission to do this' },
      )
    expect(stored(server)).toBe(before)
    for (const id of allowed!) {
      const refusal = await ask(server, id, people.get(who))
      // A success gives an empty string and passes. So do refusals such as NOT_FOUND or CONFLICT,
      // since the sample only has to get past the check of rights, but an internal error fails the
      // test.
      expect(refusal?.code ?? '', `${who}: ${id}`).not.toMatch(/^(UNAUTHORIZED|INTERNAL)$/)
      expect(refusal?.message, `${who}: ${id}`).not.toBe('You do not have permission to do this')
    }
  }
})
