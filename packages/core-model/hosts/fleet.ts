/** The maximum number of hosts in a single request. */
export const FLEET_HOSTS_MAX = 500
