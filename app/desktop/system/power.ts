import type { Bus } from './bus.ts'

const LOGIN = 'org.freedesktop.login1'
const SCREEN_SAVERS = ['org.freedesktop', 'org.gnome', 'org.cinnamon', 'org.mate', 'org.xfce']

export type PowerEvent = 'suspend' | 'resume' | 'lockScreen'

/** Reports sleep, wake-up and a locked screen. Some desktops report one lock on both buses. */
export async function watchPower(system: Bus, session: Bus, tell: (event: PowerEvent) => void): Promise<void> {
  await Promise.all([
    system.listen({ sender: LOGIN, interface: `${LOGIN}.Manager`, member: 'PrepareForSleep' }, (isAhead: boolean) =>
      tell(isAhead ? 'suspend' : 'resume'),
    ),
    ownSession(system).then((path) =>
      system.listen({ sender: LOGIN, interface: `${LOGIN}.Session`, member: 'Lock', ...path }, () =>
        tell('lockScreen'),
      ),
    ),
    ...SCREEN_SAVERS.map((maker) =>
      session.listen({ interface: `${maker}.ScreenSaver`, member: 'ActiveChanged' }, (isActive: boolean) => {
        if (isActive) tell('lockScreen')
      }),
    ),
  ])
}

/** If our session is unknown, a lock of any session counts: one lock too many does less harm than a missed one. */
async function ownSession(system: Bus): Promise<{ path?: string }> {
  const manager = { destination: LOGIN, path: '/org/freedesktop/login1', interface: `${LOGIN}.Manager` }
  return system.call<[string]>({ ...manager, member: 'GetSession', signature: 's', body: ['auto'] }).then(
    ([path]) => ({ path }),
    () => ({}),
  )
}
