/*
 * Tries completion in a terminal on an SSH host, once for each of three shells, within one
 * application that they share. Each case gets its own server, whose home folder holds a file, a
 * manual page, a Git repository and the settings of the shells. It then completes file names, a
 * subcommand, a branch, an earlier command and an option. The order matters: the suggestion from
 * history needs the checkout that ran before it.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import { type Application, invokeIn, startApplication } from '../application/application.ts'
import { logIn, rowsOf, shows, typeInTerminal } from '../application/window-steps.ts'
import { homeOf, runOn, startSshServer } from '../servers/sshd.ts'
import { asRoot as test } from '../system/as-root.ts'

let application: Application
let page: Page
beforeAll(async () => {
  application = await startApplication()
  page = application.page
})
afterAll(() => application.end())

/** A manual page for a program that is not installed. */
const PAGE = String.raw`.TH VLTOOL 1
.SH NAME
vltool \- made for this test
.SH SYNOPSIS
vltool [options]
.SH OPTIONS
.TP
.B \-\-polish
Make it shine.
`

async function startHost(shell: string) {
  const server = await startSshServer({ shell: `/usr/bin/${shell}` })
  onTestFinished(() => server.stop())
  const home = homeOf(server)
  mkdirSync(join(home, 'man/man1'), { recursive: true })
  writeFileSync(join(home, 'man/man1/vltool.1'), PAGE)
  writeFileSync(join(home, "it's here.txt"), 'found it')
  mkdirSync(join(home, '.config/fish'), { recursive: true })
  // The empty entry at the end of MANPATH, after a colon or as `''` in fish, keeps the system's
  // own manual pages. The prompts set for zsh and fish end in `$ `, which a pattern below relies
  // on.
  for (const [file, text] of Object.entries({
    '.bashrc': 'export MANPATH=~/man:',
    '.zshenv': 'export MANPATH=~/man:',
    '.zshrc': "PS1='$ '",
    '.config/fish/config.fish': "set -gx MANPATH ~/man ''; function fish_prompt; printf '$ '; end",
  }))
    writeFileSync(join(home, file), text)
  // The files were written as root. The colon without a group also gives them the user's login
  // group.
  execFileSync('chown', ['-R', `${server.username}:`, home])
  const git = 'git -c user.name=ada -c user.email=ada@example.org'
  // A branch needs a commit to point to, so an empty one is made first.
  runOn(
    server,
    `cd; mkdir work; cd work; git init -q -b main; ${git} commit -q --allow-empty -m one; git branch feature`,
  )
  return server
}

test.each(['bash', 'zsh', 'fish'])('in %s, a few letters, Tab and an arrow key complete a command', async (shell) => {
  await logIn(page, await startHost(shell))
  const option = (name: string | RegExp) => page.getByRole('option', { name }).first()
  const type = (text: string) => typeInTerminal(page, text)
  const press = (key: string) => page.keyboard.press(key)

  await type('cat it')
  await option("it's here.txt").waitFor()
  await press('Tab')
  await press('Enter')
  await shows(page, 'found it')

  await type('cd wo')
  await option('work/').waitFor()
  await press('Tab')
  await press('Enter')
  await type('git chec')
  await option(/^checkout/).waitFor()
  // The shell may know more subcommands and branches, so they are never taken without being chosen.
  await press('ArrowDown')
  await press('Tab')
  await type('fe')
  await option(/^feature/).waitFor()
  await press('ArrowDown')
  await press('Tab')
  await press('Enter')
  await shows(page, "Switched to branch 'feature'")
  const history = () => invokeIn(page, 'entities.list', { type: 'command_history' })
  await expect.poll(async () => JSON.stringify(await history())).toContain('git checkout feature')

  await type('git chec')
  // fish shows its own grey suggestion.
  const greyed = async () => (await page.locator('[data-ghost]').allInnerTexts()).join('')
  const lastRow = async () => (await rowsOf(page).innerText()).trimEnd().split('\n').at(-1)
  // The row can read `$ git chec` with `kout feature` beside it in the application's grey, while
  // fish can have the whole line in its row. Joined, both read the same.
  await expect.poll(async () => `${await lastRow()}${await greyed()}`).toMatch(/\$ git checkout feature$/)
  await press('ArrowRight')
  await press('Enter')
  await shows(page, "Already on 'feature'")

  await type('vltool --po')
  // The program is not installed, so this description has to come from its manual page.
  await option(/^--polish Make it shine/).waitFor()
  await press('Escape')
  await press('Control+U')
})
