/**
 * Supplies the usage text that the help command writes to standard output as it stands, also for
 * `--help`, `-h` or a call with no command, since `readArguments` falls back to `help`. Errors
 * made by `wrong` in main.js send the reader here too. The text is fixed: a change to `COMMANDS`,
 * to the options given to `parseArgs` or to the statuses in failure.js does not reach it and has
 * to be repeated here by hand. The last line break belongs to the text, because help bypasses
 * `print`, which would add one. A backtick inside would end the literal unless escaped.
 */
export const HELP = `velmarch-cli reaches your hosts through the running Velmarch.

Usage
  velmarch-cli hosts                            List the saved hosts: name, address, id
  velmarch-cli connect HOST                     Open a terminal in Velmarch
  velmarch-cli run SNIPPET --hosts HOST[,HOST]  Run a saved snippet, and print each host's output
  velmarch-cli cp HOST:FILE FOLDER              Copy a file from a host into a local folder
  velmarch-cli cp FILE HOST:[FOLDER]            Copy a local file to a host
  velmarch-cli whoami                           Show what the token may do
  velmarch-cli help                             Show this text

Hosts and snippets can be given by name or by id.

Options
  --hosts HOST[,HOST]   Where to run; can be repeated. If a host's name contains a comma, use its id
  --var NAME=VALUE      Set a variable of the snippet, as one word; can be repeated
  --var-file NAME=FILE  The same, but read the value from a file, or from standard input if FILE is -. Use this for
                        passwords: other users of this computer can see your command lines
  --overwrite           Replace an existing file; without this option, the copy fails
  --token-file FILE     Read the token from a file that only you can read
  --version             Print the version

Token
  Create one in Velmarch, under Settings › CLI tokens, and put it in VELMARCH_TOKEN or in a file.
  Files can be copied only into and out of the token's folder.

Output
  What a command writes to standard error on a host goes to standard error here.
  Up to 4 MB is printed for each host, and up to 8 MB in total. If there is more, only the end is printed, and the exit
  status is 1.

Exit status
  0  success     2  the command line is not valid
  1  failure     3  Velmarch is not running, is locked or rejected the token; nothing was done

Examples
  velmarch-cli run 'Disk usage' --hosts web1,web2 --var path=/var
  velmarch-cli cp web1:/var/log/syslog ~/Downloads/Velmarch
`
