/*
 * Describes everyday file commands, from cd and ls to tar and df, as one flat table. None of them
 * has subcommands, so each entry is complete in itself and specMap is not needed here; COMMANDS
 * wraps the table after merging it with the others. Options with the same spelling and meaning in
 * several commands are constants, and the rest are written in place. The constants must stand
 * above the table, which reads them on import.
 */
import { type CommandSpecs, option, TEXT } from './spec.ts'

/**
 * For cp and rm. chmod and chown need the capital -R of CHANGE_TREE instead: chmod -r takes away
 * the right to read and does not go down into folders. ls uses neither constant, since its -r
 * reverses the order and its -R has a text of its own.
 */
const RECURSIVE = option('-r --recursive', 'Folders with all that is in them')
/**
 * Shared by cp, mv, rm and ln. In tail, -f means --follow, and in sed and tar it is --file with a
 * value, so those commands write their own entries.
 */
const FORCE = option('-f --force', 'Never ask')
/**
 * For cp, mv and rm. rm also has -I, which asks once, so the case of a letter carries meaning and
 * the spellings must keep it. The same -i ignores case in grep and rewrites the files themselves
 * in sed, which is why neither can take this constant.
 */
const ASK = option('-i --interactive', 'Ask before each')
/**
 * Fits commands that change or pack files, from cp to tar and chown. grep cannot share it, since
 * its -v picks the lines that do not match.
 */
const VERBOSE = option('-v --verbose', 'Say what is done')
/**
 * For ls, du and df, which print sizes in this form. sort has its own -h, which reads such sizes
 * and so puts 2K before 1G, and in chown -h concerns links.
 */
const HUMAN = option('-h --human-readable', 'Sizes as 1K, 234M, 2G')
/**
 * The value is a file to copy from, not a mode or an owner: chmod --reference=a.txt b.txt gives
 * b.txt the rights of a.txt. It has no short form.
 */
const REFERENCE = option('--reference', 'As this file has it', 'file')
/**
 * Has the text of RECURSIVE but the capital letter, for chmod and chown. Keep the two apart even
 * though they read alike on screen.
 */
const CHANGE_TREE = option('-R --recursive', 'Folders with all that is in them')

/**
 * args covers the first plain word and rest those after it, which matters where the first is not a
 * file: in grep error app.log, error is TEXT and app.log a file. sed, chmod and chown are built
 * the same way. Letters change their meaning between commands: -n takes a number in head and tail
 * but is a bare switch in cat, cp, grep and sort, so look at the third argument of option before
 * copying an entry. find writes whole words after one dash, so its entries have a single spelling.
 * cd is a builtin that SHELL_BUILTINS omits because it is described here.
 */
export const FILE_SPECS: CommandSpecs = {
  cd: { description: 'Change the folder', args: 'folder' },
  ls: {
    description: 'List files',
    args: 'file',
    options: [
      option('-l', 'With rights, owner, size and time'),
      option('-a --all', 'Hidden files too'),
      option('-A --almost-all', 'Hidden files too, without . and ..'),
      option('-d --directory', 'Folders themselves, not what is in them'),
      option('-t', 'Newest first'),
      option('-S', 'Largest first'),
      option('-r --reverse', 'In reverse order'),
      option('-R --recursive', 'With all folders below'),
      option('-1', 'One file on each line'),
      HUMAN,
    ],
  },
  cat: { description: 'Print files', args: 'file', options: [option('-n --number', 'Number the lines')] },
  cp: {
    description: 'Copy files',
    args: 'file',
    options: [
      option('-a --archive', 'Keep everything as it is'),
      option('-p', 'Keep rights, owner and times'),
      option('-u --update', 'Only what is newer'),
      option('-n --no-clobber', 'Overwrite nothing'),
      RECURSIVE,
      FORCE,
      ASK,
      VERBOSE,
    ],
  },
  mv: {
    description: 'Move or rename files',
    args: 'file',
    options: [
      option('-n --no-clobber', 'Overwrite nothing'),
      option('-u --update', 'Only what is newer'),
      option('-t --target-directory', 'Into this folder', 'folder'),
      FORCE,
      ASK,
      VERBOSE,
    ],
  },
  rm: {
    description: 'Delete files',
    args: 'file',
    options: [option('-d --dir', 'Empty folders too'), option('-I', 'Ask once'), RECURSIVE, FORCE, ASK, VERBOSE],
  },
  mkdir: {
    description: 'Make folders',
    args: 'folder',
    options: [
      option('-p --parents', 'With the folders above'),
      option('-m --mode', 'With these rights', TEXT),
      VERBOSE,
    ],
  },
  ln: {
    description: 'Make links to files',
    args: 'file',
    options: [
      option('-s --symbolic', 'Make a symbolic link'),
      option('-n --no-dereference', 'Replace a link to a folder'),
      option('-r --relative', 'Write the way from the link'),
      FORCE,
      VERBOSE,
    ],
  },
  less: {
    description: 'Read files page by page',
    args: 'file',
    options: [
      option('-N', 'Number the lines'),
      option('-S', 'Cut long lines'),
      option('-R', 'Show colours'),
      option('-i', 'Search in any case'),
      option('-F', 'End when all fits on the screen'),
    ],
  },
  head: {
    description: 'Print the beginning of files',
    args: 'file',
    options: [
      option('-n --lines', 'So many lines', TEXT),
      option('-c --bytes', 'So many bytes', TEXT),
      option('-q --quiet', 'Without the names'),
    ],
  },
  tail: {
    description: 'Print the end of files',
    args: 'file',
    options: [
      option('-f --follow', 'Go on with what is added'),
      option('-F', 'Go on, also when the file is replaced'),
      option('-n --lines', 'So many lines', TEXT),
      option('-c --bytes', 'So many bytes', TEXT),
      option('-q --quiet', 'Without the names'),
    ],
  },
  grep: {
    description: 'Find lines in files',
    args: TEXT,
    rest: 'file',
    options: [
      option('-i --ignore-case', 'In any case'),
      option('-r --recursive', 'In all files of a folder'),
      option('-n --line-number', 'Show the line numbers'),
      option('-l --files-with-matches', 'Show only the names of files'),
      option('-v --invert-match', 'Lines that do not match'),
      option('-E --extended-regexp', 'Read an extended pattern'),
      option('-F --fixed-strings', 'Read plain text, no pattern'),
      option('-w --word-regexp', 'Only whole words'),
      option('-c --count', 'Count the lines'),
      option('-o --only-matching', 'Show only what matches'),
      option('-A --after-context', 'With so many lines after it', TEXT),
      option('-B --before-context', 'With so many lines before it', TEXT),
      option('-C --context', 'With so many lines around it', TEXT),
    ],
  },
  find: {
    description: 'Find files in a folder',
    args: 'folder',
    options: [
      option('-name', 'With this name', TEXT),
      option('-iname', 'With this name, in any case', TEXT),
      option('-type', 'Of this kind', ['f', 'd', 'l', 's', 'p']),
      option('-size', 'Of this size', TEXT),
      option('-mtime', 'Changed so many days ago', TEXT),
      option('-newer', 'Changed after this file', 'file'),
      option('-user', 'Of this user', 'user'),
      option('-group', 'Of this group', 'group'),
      option('-maxdepth', 'Not deeper than this', TEXT),
      option('-exec', 'Run a command for each', 'command'),
      option('-print0', 'Separate by zero bytes'),
      option('-delete', 'Delete what is found'),
    ],
  },
  sed: {
    description: 'Change text line by line',
    args: TEXT,
    rest: 'file',
    options: [
      option('-i --in-place', 'Change the files themselves'),
      option('-n --quiet', 'Print only what is asked for'),
      option('-E --regexp-extended', 'Read extended patterns'),
      option('-e --expression', 'Run this script', TEXT),
      option('-f --file', 'Read the script from a file', 'file'),
    ],
  },
  sort: {
    description: 'Sort lines',
    args: 'file',
    options: [
      option('-n --numeric-sort', 'By number'),
      option('-h --human-numeric-sort', 'By sizes such as 2K and 1G'),
      option('-r --reverse', 'In reverse order'),
      option('-u --unique', 'Each line once'),
      option('-k --key', 'By this column', TEXT),
      option('-t --field-separator', 'What separates the columns', TEXT),
      option('-o --output', 'Write to this file', 'file'),
    ],
  },
  tar: {
    description: 'Pack and unpack archives',
    args: 'file',
    options: [
      option('-c --create', 'Make an archive'),
      option('-x --extract', 'Unpack'),
      option('-t --list', 'Show what is in it'),
      option('-f --file', 'The archive', 'file'),
      option('-z --gzip', 'Packed by gzip'),
      option('-j --bzip2', 'Packed by bzip2'),
      option('-J --xz', 'Packed by xz'),
      option('-C --directory', 'Go to this folder first', 'folder'),
      option('--exclude', 'Leave out what fits', TEXT),
      option('--strip-components', 'Leave out so many folders', TEXT),
      VERBOSE,
    ],
  },
  chmod: {
    description: 'Change the rights of files',
    args: TEXT,
    rest: 'file',
    options: [CHANGE_TREE, REFERENCE, VERBOSE],
  },
  chown: {
    description: 'Change the owner of files',
    args: 'user',
    rest: 'file',
    options: [CHANGE_TREE, REFERENCE, option('-h --no-dereference', 'Change links themselves'), VERBOSE],
  },
  du: {
    description: 'Show how much space files take',
    args: 'file',
    options: [
      option('-s --summarize', 'Only the sum of each'),
      option('-a --all', 'Files too'),
      option('-c --total', 'With a sum of all'),
      option('-d --max-depth', 'Not deeper than this', TEXT),
      option('-x --one-file-system', 'Stay on one disk'),
      HUMAN,
    ],
  },
  df: {
    description: 'Show how much space is free',
    args: 'file',
    options: [
      option('-T --print-type', 'With the kind of file system'),
      option('-i --inodes', 'Count files, not bytes'),
      option('-t --type', 'Only this kind', TEXT),
      option('-l --local', 'Only disks of this computer'),
      HUMAN,
    ],
  },
}
