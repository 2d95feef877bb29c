/*
 * Drives the serial dialog in a real browser page against a faked main process, and checks the
 * session.open request that results. One test covers the suggested port and the line settings, the
 * other a port list that arrives after typing.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openWorkspace } from '../../../../../test/window/workspace.ts'
import { openDialog } from '../../../workspace/dialogs.ts'

/**
 * The second port has no name, so its option is labelled with the path alone.
 */
const PORTS = { ports: [{ path: '/dev/ttyACM0', name: 'Board' }, { path: '/dev/ttyS1' }] }

/**
 * Without exact, the option name would also match as a part of longer labels.
 */
async function choose(field: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: field }).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}

// A speed of 49 is refused with a message, then 250000 is accepted with its surrounding spaces.
// Stop bits and flow control are left alone, so their defaults are expected.
test('the first port is suggested, and the line settings reach the session as chosen', async () => {
  const { main } = await openWorkspace({ 'serial.list': () => PORTS })
  openDialog({ kind: 'serial' })
  await expect.element(page.getByRole('combobox', { name: 'Port' })).toHaveTextContent('/dev/ttyACM0 (Board)')
  await choose('Data bits', '5')
  await choose('Parity', 'M (mark)')
  await choose('Baud rate', 'Custom…')
  const speed = page.getByRole('textbox', { name: 'Custom baud rate' })
  await speed.fill('49')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Baud rate must be/)).toBeVisible()
  await speed.fill(' 250000 ')
  await userEvent.keyboard('{Enter}')
  const serial = { path: '/dev/ttyACM0', baud: 250_000, dataBits: 5, stopBits: '1', parity: 'mark', flow: 'none' }
  await expect.poll(() => main.asked('session.open')).toMatchObject([{ protocol: 'serial', target: { serial } }])
})

test('a list of ports that arrives late does not replace the typed path', async () => {
  // Held open by hand, so that the path is typed before the list arrives.
  const list = Promise.withResolvers<typeof PORTS>()
  const { main } = await openWorkspace({ 'serial.list': () => list.promise })
  openDialog({ kind: 'serial' })
  await page.getByRole('textbox', { name: 'Device path' }).fill('/dev/mine')
  list.resolve(PORTS)
  await page.getByRole('combobox', { name: 'Port' }).click()
  // Seeing this option proves that the list has arrived. Escape then closes it without choosing a
  // port.
  await expect.element(page.getByRole('option', { name: '/dev/ttyS1' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await expect.poll(() => main.asked('session.open')).toMatchObject([{ target: { serial: { path: '/dev/mine' } } }])
})
