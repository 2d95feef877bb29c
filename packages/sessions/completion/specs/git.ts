/*
 * Describes git as one command whose subcommands carry their own options and word kinds; remote
 * and stash go one level deeper. Options of git itself stand at the top, since git reads them
 * before the subcommand: in git -C app switch -c test, -C takes a folder for the whole run and -c
 * a new branch name for switch. Before switch, -c would set a configuration value. Options shared
 * by several subcommands are constants, built before the table because it reads them on import.
 * COMMANDS spreads this table first, so a git key in a later table would win.
 */
import { type CommandSpecs, option, specMap, TEXT } from './spec.ts'

/**
 * Shared by commit, merge, tag and stash push. The value is TEXT, so in git commit -m fix a.txt
 * the word fix belongs to the option and a.txt is the file that args describes. branch cannot use
 * this constant, because its -m means --move. Before adding it to another subcommand, look whether
 * -m is taken there, or one spelling would get two meanings.
 */
const MESSAGE = option('-m --message', 'Use this message', TEXT)
/**
 * For checkout, clean, mv and rm. push writes its own -f because the effect is another one: it
 * overwrites the branch on the remote, and --force-with-lease beside it does so unless somebody
 * else has pushed. An edit to this text shows in four subcommands at once, so wording that fits
 * just one of them belongs in an entry of its own, as push has it.
 */
const FORCE = option('-f --force', 'Go on in spite of local changes')
/**
 * For add, clean, mv, push and rm. The letter is not free everywhere: cherry-pick and revert use
 * -n for --no-commit, and log uses it for --max-count with a value, as in git log -n 5. In commit,
 * git reads -n as --no-verify, which skips hooks and does commit, so this constant must not go
 * into that list; a dry run there has just the long form.
 */
const DRY_RUN = option('-n --dry-run', 'Only show what would be done')
/**
 * Ends a cherry-pick, merge, rebase or revert that has stopped halfway and brings back the state
 * from before it. It takes no value, since git keeps the operation in progress in the repository.
 * No branch follows it either, although args of these subcommands is 'branch': git rebase --abort
 * is complete as it stands.
 */
const ABORT = option('--abort', 'Go back to where it began')
/**
 * The counterpart of ABORT in cherry-pick, merge and rebase: one gives up, the other finishes. git
 * wants the solved files staged first, so the usual order is git add a.txt and then git rebase
 * --continue. rebase also lists --skip, which drops the commit that stopped it and goes on with
 * the next one; that is written in place because no other subcommand here shares it.
 */
const CONTINUE = option('--continue', 'Go on after a conflict is solved')

/**
 * In git checkout main a.txt, args covers main as a branch and rest covers a.txt as a file; in
 * clone, TEXT comes first and a folder follows. fetch, pull and push set rest without args,
 * because their first word names a remote: in git push origin main, main is the branch. The kind
 * 'branch' also serves where git takes a commit, as in reset, revert and show. Values differ even
 * for one letter: branch -d takes a branch, tag -d takes TEXT, and push -d is a bare switch, with
 * the branch following as a plain word.
 */
export const GIT_SPECS: CommandSpecs = {
  git: {
    description: 'Keep track of versions',
    options: [
      option('-C', 'Run as if started in this folder', 'folder'),
      option('-c', 'Set a configuration value for this run', TEXT),
      option('--git-dir', 'Use this repository folder', 'folder'),
      option('--work-tree', 'Use this folder of files', 'folder'),
      option('--no-pager', 'Print without a pager'),
      option('--version', 'Show the version'),
    ],
    subcommands: specMap({
      add: {
        description: 'Stage files for the next commit',
        args: 'file',
        options: [
          option('-A --all', 'Stage everything, also what was deleted'),
          option('-p --patch', 'Choose the parts to stage'),
          option('-u --update', 'Stage only files that are tracked'),
          option('-N --intent-to-add', 'Only record that a file will be added'),
          DRY_RUN,
        ],
      },
      blame: { description: 'Show who last changed each line', args: 'file', options: [option('-L', 'Lines', TEXT)] },
      branch: {
        description: 'List, create or delete branches',
        args: 'branch',
        options: [
          option('-a --all', 'List remote branches too'),
          option('-d --delete', 'Delete a merged branch', 'branch'),
          option('-D', 'Delete a branch in any case', 'branch'),
          option('-m --move', 'Rename a branch'),
          option('-r --remotes', 'List remote branches only'),
          option('-v --verbose', 'Show the last commit of each'),
          option('--merged', 'List branches that are merged'),
        ],
      },
      checkout: {
        description: 'Switch branches or restore files',
        args: 'branch',
        rest: 'file',
        options: [
          option('-b', 'Create a branch and switch to it', TEXT),
          option('-B', 'Create or reset a branch and switch to it', TEXT),
          option('-p --patch', 'Choose the parts to restore'),
          option('--detach', 'Look at a commit without a branch'),
          option('--ours', 'Take our side of a conflict'),
          option('--theirs', 'Take their side of a conflict'),
          FORCE,
        ],
      },
      'cherry-pick': {
        description: 'Apply the changes of single commits',
        args: 'branch',
        options: [option('-n --no-commit', 'Apply without a commit'), option('-x', 'Name the source'), ABORT, CONTINUE],
      },
      clean: {
        description: 'Remove files that are not tracked',
        args: 'file',
        options: [option('-d', 'Remove folders too'), option('-x', 'Remove ignored files too'), FORCE, DRY_RUN],
      },
      clone: {
        description: 'Copy a repository into a new folder',
        rest: 'folder',
        args: TEXT,
        options: [
          option('-b --branch', 'Check out this branch', TEXT),
          option('--depth', 'Take only so many commits', TEXT),
          option('--recurse-submodules', 'Copy the submodules too'),
          option('--bare', 'Make a repository without files'),
        ],
      },
      commit: {
        description: 'Record the staged changes',
        args: 'file',
        options: [
          MESSAGE,
          option('-a --all', 'Stage every tracked file first'),
          option('--amend', 'Replace the last commit'),
          option('--no-edit', 'Keep the message as it is'),
          option('-s --signoff', 'Add a line that signs it off'),
          option('-v --verbose', 'Show the changes in the editor'),
          option('--fixup', 'Mark as a correction of a commit', TEXT),
        ],
      },
      config: {
        description: 'Read and set options',
        options: [
          option('--global', 'Options of this user'),
          option('--local', 'Options of this repository'),
          option('-l --list', 'List all options'),
          option('--unset', 'Remove an option', TEXT),
        ],
      },
      diff: {
        description: 'Show what has changed',
        args: 'file',
        options: [
          option('--staged --cached', 'Show what is staged'),
          option('--stat', 'Show only how much has changed'),
          option('--name-only', 'Show only the names of files'),
          option('--word-diff', 'Show changed words'),
          option('-w --ignore-all-space', 'Ignore blanks'),
        ],
      },
      fetch: {
        description: 'Get commits from a remote',
        rest: 'branch',
        options: [
          option('--all', 'Get from every remote'),
          option('-p --prune', 'Forget branches that the remote has deleted'),
          option('-t --tags', 'Get all tags'),
        ],
      },
      init: { description: 'Make an empty repository', args: 'folder', options: [option('--bare', 'Without files')] },
      log: {
        description: 'Show the commits',
        args: 'branch',
        rest: 'file',
        options: [
          option('--oneline', 'One line for each commit'),
          option('--graph', 'Draw the branches'),
          option('--all', 'Show every branch'),
          option('-p --patch', 'Show the changes'),
          option('-n --max-count', 'Show only so many', TEXT),
          option('--stat', 'Show how much has changed'),
          option('--author', 'Only commits of this person', TEXT),
          option('--since', 'Only commits after this date', TEXT),
          option('--follow', 'Follow a file through its renames'),
        ],
      },
      merge: {
        description: 'Join another branch into this one',
        args: 'branch',
        options: [
          option('--no-ff', 'Always make a merge commit'),
          option('--ff-only', 'Only when no merge commit is needed'),
          option('--squash', 'Bring the changes without a commit'),
          ABORT,
          CONTINUE,
          MESSAGE,
        ],
      },
      mv: { description: 'Move or rename a tracked file', args: 'file', options: [FORCE, DRY_RUN] },
      pull: {
        description: 'Get commits and join them into this branch',
        rest: 'branch',
        options: [
          option('-r --rebase', 'Put own commits on top'),
          option('--ff-only', 'Only when nothing has to be merged'),
          option('--autostash', 'Put local changes aside meanwhile'),
        ],
      },
      push: {
        description: 'Send commits to a remote',
        rest: 'branch',
        options: [
          option('-u --set-upstream', 'Remember the remote branch'),
          option('--force-with-lease', 'Overwrite, unless somebody else has pushed'),
          option('-f --force', 'Overwrite the remote branch'),
          option('--tags', 'Send all tags'),
          option('-d --delete', 'Delete the remote branch'),
          DRY_RUN,
        ],
      },
      rebase: {
        description: 'Put commits on top of another branch',
        args: 'branch',
        options: [
          option('-i --interactive', 'Edit the list of commits first'),
          option('--onto', 'Put them on this commit', 'branch'),
          option('--autostash', 'Put local changes aside meanwhile'),
          option('--skip', 'Leave out the current commit'),
          ABORT,
          CONTINUE,
        ],
      },
      remote: {
        description: 'Manage the remotes',
        options: [option('-v --verbose', 'Show the addresses')],
        subcommands: specMap({
          add: { description: 'Add a remote' },
          remove: { description: 'Remove a remote' },
          rename: { description: 'Rename a remote' },
          'set-url': { description: 'Change the address of a remote' },
          show: { description: 'Show a remote' },
        }),
      },
      reset: {
        description: 'Move the branch to another commit',
        args: 'branch',
        rest: 'file',
        options: [
          option('--hard', 'Throw away local changes'),
          option('--soft', 'Keep everything staged'),
          option('--mixed', 'Keep the files, stage nothing'),
          option('-p --patch', 'Choose the parts to unstage'),
        ],
      },
      restore: {
        description: 'Restore files',
        args: 'file',
        options: [
          option('-S --staged', 'Unstage them'),
          option('-W --worktree', 'Restore them in the folder'),
          option('-s --source', 'Take them from this commit', 'branch'),
          option('-p --patch', 'Choose the parts to restore'),
        ],
      },
      revert: {
        description: 'Undo a commit by a new one',
        args: 'branch',
        options: [option('-n --no-commit', 'Undo without a commit'), option('--no-edit', 'Keep the message'), ABORT],
      },
      rm: {
        description: 'Remove files and stop tracking them',
        args: 'file',
        options: [option('--cached', 'Keep the file itself'), option('-r', 'Remove folders too'), FORCE, DRY_RUN],
      },
      show: {
        description: 'Show a commit',
        args: 'branch',
        options: [option('--stat', 'Show how much has changed'), option('--name-only', 'Show only names of files')],
      },
      stash: {
        description: 'Put local changes aside',
        subcommands: specMap({
          apply: { description: 'Bring them back and keep the copy' },
          drop: { description: 'Delete the newest copy' },
          list: { description: 'List what was put aside' },
          pop: { description: 'Bring them back' },
          push: { description: 'Put changes aside', args: 'file', options: [MESSAGE, option('-u', 'New files too')] },
          show: { description: 'Show what was put aside', options: [option('-p', 'Show the changes')] },
        }),
      },
      status: {
        description: 'Show what has changed and what is staged',
        args: 'file',
        options: [
          option('-s --short', 'One line for each file'),
          option('-b --branch', 'Show the branch too'),
          option('--ignored', 'Show ignored files too'),
        ],
      },
      switch: {
        description: 'Switch to another branch',
        args: 'branch',
        options: [
          option('-c --create', 'Create the branch first', TEXT),
          option('-d --detach', 'Look at a commit without a branch'),
          option('--discard-changes', 'Throw away local changes'),
        ],
      },
      tag: {
        description: 'List, create or delete tags',
        options: [
          option('-a --annotate', 'Make a tag with a message'),
          option('-d --delete', 'Delete a tag', TEXT),
          option('-l --list', 'List tags'),
          MESSAGE,
        ],
      },
    }),
  },
}
