/*
 * Opens one host without and one with the metrics bar, and checks both the meters shown and the
 * sessions sampled. The faked sample has no processor value, so two meters are expected instead of
 * three.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { resolveHostConfig } from '#core-model/hosts/resolve-host'
import { newId } from '#core-model/ids'
import { defaultSettings } from '#core-model/settings/settings'
import { hostIn } from '../../../../test/profile/records.ts'
import { openWorkspace } from '../../../../test/window/workspace.ts'
import './index.ts'

const GIB = 1024 ** 3

test('metrics are read only for hosts that show them, and a meter without a value is hidden', async () => {
  const hosts = [false, true].map((metricsStrip) => hostIn({ id: newId() }, { config: { metricsStrip } }))
  const context = { defaults: defaultSettings(), keysById: new Map(), groupsById: new Map(), identitiesById: new Map() }
  const { main, open } = await openWorkspace({
    'hosts.resolve': ({ hostId }) =>
      resolveHostConfig(
        hosts.find(({ id }) => id === hostId)!,
        context,
      ),
    'metrics.sample': () => ({
      state: 'ok',
      cpuPercent: null,
      mem: { used: 12 * GIB, total: 15.625 * GIB },
      disk: { used: 512 * GIB, total: 1024 * GIB },
    }),
  })
  // The order matters: the host with the bar is opened second, and its session is the "s2"
  // expected below.
  for (const { id } of hosts) await open({ protocol: 'ssh', target: { hostId: id } }, 'right')

  const meters = () =>
    page
      .getByRole('meter')
      .elements()
      .map((meter) => [meter.ariaValueNow, meter.ariaValueText])
  await expect.poll(meters).toEqual([
    ['77', '12.0 / 15.6 GiB'],
    ['50', '512 / 1024 GiB'],
  ])
  // A set, because sampling repeats and the number of requests depends on how long the test runs.
  expect(new Set(main.asked('metrics.sample').map(({ sessionId }) => sessionId))).toEqual(new Set(['s2']))
})
