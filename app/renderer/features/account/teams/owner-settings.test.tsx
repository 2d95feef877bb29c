/*
 * Drives the owner's team settings in a real browser page: audit log, audit export, activity
 * digest and single sign-on. Each test opens the account page with prepared answers for the calls
 * to the main process, uses the controls by their visible names, and then compares the recorded
 * requests in `main.asked` with what should have been sent. Answers can be swapped during a test
 * through `main.answers`.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AuditEventView, TeamSamlView } from '#contract/api/teams'
import { internalError } from '#core-model/errors'
import { openAccountPage } from '../../../../../test/window/account.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { dialogButton, field } from '../../../../../test/window/records.ts'
import { ADA, BEN, TEAM_ID } from '../../../../../test/window/team.tsx'

/**
 * An exact match, since by default a name also matches any longer one that contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * `first()` because a text may occur more than once, and a locator with several matches would
 * fail.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
/**
 * Retries until the dialog has gone, so the tests can wait on it after a submit.
 */
const isClosed = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

test('the audit log shows each event as a sentence, in pages', async () => {
  // The index becomes the id, which later shows from which event the next page was requested.
  const event = (index: number, changes: Partial<AuditEventView> = {}): AuditEventView => ({
    id: `${index}`,
    teamId: TEAM_ID,
    userId: null,
    actorId: ADA,
    type: 'team.updated',
    meta: null,
    at: 1.75e12,
    ...changes,
  })
  // Special cases: a `userId` that belongs to no member, a sign-in method, an unlisted action that
  // falls back to the text for a change, and a type that exists just as an inherited object
  // property.
  const told = [
    event(0, { type: 'member.removed', userId: TEAM_ID }),
    event(1, { type: 'auth.signin', meta: { method: 'saml' } }),
    event(2, { type: 'item.changed', meta: { action: 'renamed', itemType: 'host' }, actorId: BEN }),
    event(3, { type: 'toString' }),
  ]
  // 4 + 46 = 50 events with the ids 0 to 49. That fills a page of 50, so the log has reason to
  // offer older ones.
  const first = [...told, ...Array.from({ length: 46 }, (_, index) => event(index + 4))]
  const main = await openAccountPage('teams', {
    'teams.audit': ({ before }) => {
      // The first page is requested without `before`, so this fails only the loading of older
      // events.
      if (before) throw internalError('OFFLINE', 'The server cannot be reached.')
      return { events: first }
    },
  })
  await button('Show audit log').click()
  const events = page.getByRole('list', { name: 'Audit log' }).getByRole('listitem')
  await expect.poll(() => events.length).toBe(50)
  const sentences = events.elements().map((item) => item.lastElementChild?.textContent)
  expect(sentences.slice(0, 4)).toEqual([
    'Ada removed a former member',
    "Ada signed in with the team's single sign-on",
    'Ben changed an item (host) in a vault',
    'Ada: toString',
  ])
  expect(await seriousFindings()).toEqual([])
  await button('Load older').click()
  await says('The server cannot be reached.')
  // The same button tries again after the failure. A page of one event is shorter than 50, hence
  // the button disappears afterwards.
  main.answers['teams.audit'] = () => ({ events: [event(50)] })
  await button('Load older').click()
  await expect.poll(() => events.length).toBe(51)
  await expect.element(button('Load older')).not.toBeInTheDocument()
  // The request continues before "49", the last event of the first page; the failed attempt has
  // not moved that position.
  expect(main.asked('teams.audit').at(-1)).toEqual({ teamId: TEAM_ID, limit: 50, before: '49' })
})

test('an export includes whole days and the chosen kinds of events', async () => {
  const main = await openAccountPage('teams', {
    'teams.audit': () => ({ events: [] }),
    'dialog.saveFile': () => ({ canceled: false, path: '/home/ada/audit.csv' }),
    'teams.audit.export': () => ({ bytes: 1 }),
  })
  await button('Show audit log').click()
  await says('No events yet.')
  await button('Export…').click()
  // The range runs backwards by one day, which must show the message and block the export.
  await field('From').fill('2025-03-10')
  await field('To').fill('2025-03-09')
  await says('The first day must not be after the last.')
  await expect.element(dialogButton('Export…')).toBeDisabled()
  await field('To').fill('2025-03-10')
  // The blanks and the trailing comma must not end up in `types`, where an empty entry would be a
  // type of its own.
  await field('Event types').fill(' member.added ,vault.created,')
  await userEvent.keyboard('{Enter}')
  await isClosed()
  // One request with both limits: 10 March as first and last day runs from its midnight to that of
  // 11 March, so the whole day is included.
  expect(main.asked('teams.audit.export')).toEqual([
    {
      teamId: TEAM_ID,
      format: 'csv',
      path: '/home/ada/audit.csv',
      types: ['member.added', 'vault.created'],
      from: new Date(2025, 2, 10).getTime(),
      to: new Date(2025, 2, 11).getTime(),
    },
  ])
  // Only the shape of the date is compared, which keeps the test independent of the day on which
  // it runs.
  expect(main.asked('dialog.saveFile')[0]?.defaultPath).toMatch(/^Platform-audit-\d{4}-\d\d-\d\d\.csv$/)
})

test('the digest setting shows the value that the server has kept', async () => {
  // The answer deliberately differs from the choice: "daily" is sent and "weekly" comes back.
  // Seeing "Weekly" proves that the control shows the answer and not the click.
  const main = await openAccountPage('teams', {
    'teams.digest.get': () => ({ frequency: 'off', lastSentAt: null }),
    'teams.digest.set': () => ({ frequency: 'weekly', lastSentAt: 1.75e12 }),
  })
  const digest = page.getByRole('combobox', { name: 'Activity digest' })
  await digest.click()
  await page.getByRole('option', { name: 'Daily' }).click()
  await expect.element(digest).toHaveTextContent('Weekly')
  await says(/^Last sent/)
  expect(main.asked('teams.digest.set')).toEqual([{ teamId: TEAM_ID, frequency: 'daily' }])
})

test('single sign-on is set up with metadata or manually, and removed', async () => {
  const serviceProvider = {
    entityId: 'https://sync/saml',
    acsUrl: 'https://sync/acs',
    metadataUrl: 'https://sync/meta',
  }
  // What the server has stored after a save. `requireSso` is true here although the first save
  // sends false, so the second save reveals which value the form starts from.
  const config: NonNullable<TeamSamlView['config']> = {
    organization: 'acme',
    idpEntityId: 'idp',
    idpSsoUrl: 'https://idp/sso',
    idpCerts: ['one', 'two'],
    metadataUrl: 'https://idp/meta',
    emailAttribute: null,
    nameAttribute: null,
    requireSso: true,
    certFingerprints: [],
    updatedAt: 1,
  }
  const main = await openAccountPage('teams', {
    'teams.saml.get': () => ({ serviceProvider, config: null }),
    'teams.saml.fetchMetadata': () => ({ xml: '<xml/>' }),
    'teams.saml.set': () => ({ serviceProvider, config }),
    'teams.saml.remove': () => ({ serviceProvider, config: null }),
  })
  await button('Set up').click()
  // Without a URL there is nothing to fetch, so the focus moves to the field that is missing.
  await button('Fetch').click()
  await expect.element(field('IdP metadata URL')).toHaveFocus()
  await field('SSO organisation name').fill('ACME')
  // With neither metadata nor manual details the save is held back, and the focus goes to the
  // first manual field.
  await dialogButton('Save').click()
  await expect.element(field('IdP entity ID')).toHaveFocus()
  expect(await seriousFindings()).toEqual([])
  // The blank at the end must be gone from the request, just as "ACME" must arrive in lower case.
  await field('IdP metadata URL').fill('https://idp/meta ')
  await button('Fetch').click()
  await expect.element(field('IdP metadata XML')).toHaveValue('<xml/>')
  await dialogButton('Save').click()
  await says(/^On, organisation acme/)
  // The part that both saves share; they differ in how they describe the identity provider.
  const common = {
    teamId: TEAM_ID,
    organization: 'acme',
    metadataUrl: 'https://idp/meta',
    emailAttribute: null,
    nameAttribute: null,
  }
  // A list of exactly one request also shows that the earlier, incomplete save sent nothing.
  expect(main.asked('teams.saml.set')).toEqual([{ ...common, metadataXml: '<xml/>', requireSso: false }])

  // Saving without new metadata keeps the stored one.
  await button('Edit').click()
  // Nothing was edited, so the form has to fill the request from the stored configuration.
  await dialogButton('Save').click()
  await isClosed()
  const stored = { idpEntityId: 'idp', idpSsoUrl: 'https://idp/sso', idpCerts: ['one', 'two'] }
  // The stored details go out as separate fields in place of `metadataXml`, with both certificates
  // in their order.
  expect(main.asked('teams.saml.set').at(-1)).toEqual({ ...common, ...stored, requireSso: true })
  // The first click opens a confirmation, and the button inside it carries out the removal.
  await button('Remove').click()
  await dialogButton('Remove').click()
  await says('Not set up')
})
