/*
 * Checks the licence list as plain data, and the privacy page by clicking through the settings
 * window in a browser.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openSettings } from '../../../../../../test/window/settings.ts'
import { LICENSE_GROUPS } from './documents.ts'

test('the notices include the licences of all shipped packages, and of no test tool', () => {
  // Finds the group by the start of a package entry. The trailing space or colon in the names
  // below ends the name, so a longer name with the same beginning does not match.
  const groupOf = (name: string) =>
    LICENSE_GROUPS.find(({ packages }) => packages.some((entry) => entry.startsWith(name)))
  expect(groupOf('@fontsource-variable/inter ')?.text).toContain('SIL OPEN FONT LICENSE')
  expect(groupOf('hack-font ')?.text).toContain('Source Foundry')
  expect(groupOf('Nord:')?.text).toContain('Permission is hereby granted')
  expect(groupOf('playwright ')).toBeUndefined()
})

test('the privacy page lists only features that send data, and links to its document and back', async () => {
  const initial = { 'security.leakedPasswordCheck': true, 'updater.enabled': true }
  await openSettings('about', {}, initial)
  // Climbs from the title to its nearest div, whose text is expected to end with the state. That
  // is why the patterns below are anchored with '$'.
  const rowOf = (title: string) => page.getByText(title, { exact: true }).element().closest('div')
  await page.getByRole('button', { name: /^What leaves this device/ }).click()
  expect(rowOf('Session sharing')?.textContent).toMatch(/When you share or join$/)
  // Reads 'Off' although updater.enabled is true in the initial settings, so the switch alone does
  // not turn this feature on.
  expect(rowOf('Update check')?.textContent).toMatch(/Off$/)

  await page.getByRole('button', { name: /^Read the full list/ }).click()
  await expect.element(page.getByText(/seals the terminal before it leaves/)).toBeInTheDocument()
  await page.getByRole('button', { name: 'What leaves this device' }).click()
  await expect.element(page.getByText('How to check')).toBeInTheDocument()
  await page.getByRole('button', { name: 'About', exact: true }).click()
  // Two steps back lead to the main list, and the row that opened the privacy page must have the
  // focus again.
  await expect.element(page.getByRole('button', { name: /^What leaves this device/ })).toHaveFocus()
})
