/*
 * Creates one snippet in the window and runs it on three SSH hosts in terminals, by its shortcut,
 * and in a run that collects results. The hosts are saved directly through invokeIn. The greeting
 * tells the runs apart: "good day" is typed into the dialog, while "hello" is the default. The
 * script fails on one host on purpose, so the results include both outcomes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { rowsOf } from '../application/window-steps.ts'
import { hostRecords } from '../core/sessions.ts'
import { startSshServer } from '../servers/sshd.ts'

const LABELS = ['alpha', 'beta', 'gamma']

test('a snippet is created, runs with its shortcut, in terminals on three hosts, and in a run with a table of results', async () => {
  const [application, ...servers] = await Promise.all([startApplication(), ...LABELS.map(() => startSshServer())])
  // The servers are stopped after the application has ended, even if ending it fails.
  onTestFinished(() => application.end().finally(() => Promise.all(servers.map((server) => server.stop()))))
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const dialog = page.getByRole('dialog')
  const field = (name: string) => dialog.getByRole('textbox', { name, exact: true })
  /** Accepts the keys of new hosts. */
  const trustAll = async () => {
    // Several questions can be open at once. Each click answers the first, and the next round
    // takes the first of those left.
    for (const _ of LABELS) await button('Trust & Continue').first().click()
  }

  const [vault] = await invokeIn(page, 'vaults.list')
  // Labels and servers are paired by position, which works because Promise.all keeps the order of
  // its input.
  for (const [at, label] of LABELS.entries()) {
    const { key, host } = hostRecords(servers[at]!, vault!)
    await invokeIn(page, 'entities.save', { entity: key })
    await invokeIn(page, 'entities.save', { entity: { ...host, label } })
  }

  await button('Snippets').click()
  await button('New snippet').click()
  await field('Name').fill('Who')
  // On alpha, "test alpha != beta" succeeds; on beta, "test beta != beta" exits with 1. Two hosts
  // therefore end as done and one as failed.
  await field('Script').fill('echo "{{greeting:hello}} {{$NAME}}"; test {{$NAME}} != beta')
  await dialog.getByRole('button', { name: /^Keyboard shortcut:/ }).click()
  await page.keyboard.press('F9')
  await button('Save').click()

  const start = async (output: string) => {
    await page.getByRole('option', { name: /^Who/ }).click()
    await button('Run on hosts…').click()
    await field('greeting').fill('good day')
    await page.keyboard.press('Enter')
    for (const name of LABELS) await dialog.getByRole('checkbox', { name }).click()
    await dialog.getByRole('radio', { name: output }).click()
    // The exact name with its number also checks that all three boxes were ticked.
    await dialog.getByRole('button', { name: 'Run on 3 hosts' }).click()
  }
  await start('Open terminals')
  await trustAll()
  for (const [at, name] of LABELS.entries())
    await rowsOf(page)
      .nth(at)
      .getByText(new RegExp(`^good day ${name}`))
      .waitFor()

  // The shortcut uses the default greeting, without asking for it.
  await page.locator('[data-tab-layer=shown] .xterm-screen').first().click()
  // The click before this puts the focus in the first terminal, which belongs to alpha, so the
  // shortcut runs there.
  await page.keyboard.press('F9')
  await rowsOf(page)
    .first()
    .getByText(/^hello alpha/)
    .waitFor()

  await button('Snippets').click()
  // No keys are accepted this time, because the first run already did that for all three hosts.
  await start('Collect results')
  await dialog.getByText(/^Finished on 3 hosts\. Done: 2, Failed: 1 \(/).waitFor()
  // One row is the heading and three are the hosts.
  await expect.poll(() => dialog.getByRole('row').allInnerTexts()).toHaveLength(4)
  await dialog.getByRole('row', { name: /^beta/ }).getByRole('button').click()
  await dialog.getByText('good day beta').waitFor()
})
