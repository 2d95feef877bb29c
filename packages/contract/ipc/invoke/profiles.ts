import { z } from 'zod'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { DamageView, ProfileId, ProfileName, ProfileStatus, ProfileView } from '../views/profiles.ts'

/** The profiles on this device, and ways to recover if the active one cannot be opened. */
export const profileInvokes = {
  'profiles.list': { in: Nothing, out: z.object({ active: ProfileId, profiles: z.array(ProfileView) }) },
  'profiles.create': { in: z.object({ name: ProfileName }), out: ProfileView },
  /** The windows then load again. False if the person declined, since something would be lost. */
  'profiles.switch': { in: z.object({ id: ProfileId }), out: z.object({ isSwitching: z.boolean() }) },

  'profile.status': { in: Nothing, out: ProfileStatus },
  'profile.retry': { in: Nothing, out: Nothing },
  'profile.repair': { in: Nothing, out: Nothing },
  'profile.startEmpty': { in: Nothing, out: Nothing },
  'profile.restoreBackup': { in: z.object({ path: z.string().min(1), password: z.string() }), out: Nothing },
  'profile.copyDiagnostics': { in: Nothing, out: Nothing },
  'profile.damage': { in: Nothing, out: DamageView.nullable() },
  'profile.dismissDamage': { in: Nothing, out: Nothing },
} satisfies InvokeTable
