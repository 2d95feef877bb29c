import { type AccountPort, ROUTE_METHODS } from '#services/account'

/** An account that answers what a test gives it, and fails at everything else. */
export function fakeAccount(answers: Partial<AccountPort> = {}): AccountPort {
  const own = ['status', 'signup', 'login', 'unlock', 'changePassword', 'resetAccount', 'shareVault', 'rotateVault']
  const failing = [...ROUTE_METHODS, ...own].map((name) => [
    name,
    () => Promise.reject(new Error(`${name} was called`)),
  ])
  return { ...Object.fromEntries(failing), ...answers }
}
