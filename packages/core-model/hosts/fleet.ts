/** How many hosts one action on many may name by their ids. */
export const FLEET_HOSTS_MAX = 500
