export const HELP = `velmarch-cli reaches your hosts through the running Velmarch.

Usage
  velmarch-cli hosts                            List the saved hosts: name, address, id
  velmarch-cli connect HOST                     Open a terminal in Velmarch
  velmarch-cli run SNIPPET --hosts HOST[,HOST]  Run a saved snippet, and print what each host prints
  velmarch-cli cp HOST:FILE FOLDER              Copy a file from a host into a folder here
  velmarch-cli cp FILE HOST:[FOLDER]            Copy a file from here to a host
  velmarch-cli whoami                           Show what the token may do
  velmarch-cli help                             Show this text

A host or a snippet is named by its name or its id.

Options
  --hosts HOST[,HOST]   Where to run; may be given again. Name a host with a comma by its id
  --var NAME=VALUE      Fill in a variable of the snippet, as one word; may be given again
  --var-file NAME=FILE  The same with a value from a file, or from standard input if FILE is -: for passwords, since
                        other users of this computer can read what stands on a command line
  --overwrite           Replace a file that is there already; without it, that file stays and the copy fails
  --token-file FILE     Read the token from a file that only you can read
  --version             Print the version

Token
  Make one in Velmarch, in Settings › CLI tokens, and put it into VELMARCH_TOKEN or into a file.
  Files are copied only into and out of the folder that the token names.

Output
  What a command prints to its standard error on the host is printed to standard error here.
  Of each host, up to 4 MB of text are printed, of more than two hosts 8 MB together. Of more, only the end is printed,
  and the exit status is 1.

Exit status
  0  all went well        2  the command line is wrong
  1  something failed     3  Velmarch is not running or is locked, or takes no such token: nothing was done

Examples
  velmarch-cli run 'Disk usage' --hosts web1,web2 --var path=/var
  velmarch-cli cp web1:/var/log/syslog ~/Downloads/Velmarch
`
