import { CONTAINER_SPECS } from './containers.ts'
import { FILE_SPECS } from './files.ts'
import { GIT_SPECS } from './git.ts'
import { NETWORK_SPECS } from './network.ts'
import { SERVICE_SPECS } from './services.ts'
import { specMap } from './spec.ts'
import { SYSTEM_SPECS } from './system.ts'

/** The commands that are known without a lookup on the host. */
export const COMMANDS = specMap({
  ...GIT_SPECS,
  ...SERVICE_SPECS,
  ...CONTAINER_SPECS,
  ...FILE_SPECS,
  ...NETWORK_SPECS,
  ...SYSTEM_SPECS,
})

/** Shell builtins, which are in no folder. Leaves out those that the table describes. */
export const SHELL_BUILTINS: readonly string[] =
  'alias bg break builtin command continue declare dirs disown echo eval exec exit false fc fg getopts hash help history jobs let local popd printf pushd pwd read readonly return set shift source test times trap true type ulimit umask unalias wait'.split(
    ' ',
  )
