import { VERSION } from '#core-model/version'

const USAGE = `Usage: velmarch [ADDRESS]

Opens the application, or shows the window of the running one. ADDRESS is a link such as ssh://ann@example.com.

  --smoke-test   check whether the parts work together, and exit with 0 or 1
  --version      print the version
  --help         print this text

velmarch-cli works with your hosts from scripts: see velmarch-cli --help.`

/** They are ignored, not refused: whoever starts the application from a menu would see no reason. */
export function unknownArguments(args: readonly string[]): string[] {
  return args.filter((arg) => !/^(?:--|--smoke-test.*|\w+:\/\/.*)$/.test(arg))
}

/** The answer to a question on the command line. Undefined if the application is to start. */
export function commandLineAnswer(args: readonly string[]): string | undefined {
  if (args.includes('--help') || args.includes('-h')) return USAGE
  return args.includes('--version') ? `Velmarch ${VERSION}` : undefined
}
