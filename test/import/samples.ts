/*
 * Provides one input text for each import format, keyed by its kind, as fixed strings that need no
 * files. The Record type makes the compiler demand an entry for each ImportKind, so a new kind
 * does not pass the type check until it has a sample here. Usable entries stand beside ones that
 * are incomplete or out of range, such as port 70000 in the JSON, port 99999 in known_hosts and a
 * number in place of a host name. Changing a value therefore changes what an importer has to make
 * of it.
 */
import type { ImportKind } from '#core-model/records/import-records'

/**
 * The opening bracket is part of this prefix and the closing one is not, so each use must append a
 * backslash, the session name and `]`, as in `Sessions\My%20Server]`. Doubled backslashes, here
 * and in the templates, become single ones in the text. The `\r` at the end of a line has to be
 * written out, because a template literal turns its own line breaks into a plain line feed.
 */
const PUTTY = '[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions'

/** A small file of each format that uses most of the format's features. */
export const SAMPLES: Record<ImportKind, string> = {
  csv: `Label,Address,protocol,port,username,password,group,tags\r
"a, ""b""",10.0.0.1,,2222,ann,'=secret, Prod // Web ,x; y\r

"two
lines",old.example,TELNET,0x17
,,
odd,odd.example,rdp,abc
`,
  json: JSON.stringify({
    name: 'Prod',
    Children: [
      { name: 'a/b', folders: [{ HostName: 'w1', Port: '2222', user: 'ann', pass: 'secret', tags: 'x; y,,z' }] },
      { host: 'w2', name: 'Two', key: '~/key', Description: 'old' },
      { host: 5, address: 'dropped' },
      { ip: 'w3', keyfile: 'gone', port: 70000 },
      1,
      null,
    ],
  }),
  known_hosts: `# comment
[gw]:2222 ssh-ed25519 AAAA laptop  key\r
@cert-authority *.corp ssh-rsa BBBB
@revoked ssh-rsa CCCC
[gw]:99999 ssh-rsa DDDD
Host web other
`,
  mobaxterm: `[Bookmarks]
SubRep=ignored
ImgNum=42
gate=#109#0%Bastion%22%OPS%%-1
plain= #109#0%10.0.0.8%22%<default>%%-1
[Bookmarks_1]
SubRep=Prod\\Web
db=#109#0%10.0.0.7%2222%admin%%-1%-1%%bastion__PIPE__b2%__PIPE__2201%ops__PIPE__%0%0%0%_ProfileDir_\\key%#MobaFont%10
desk=#91#4%win%3389%bob
bad=nonsense
[Tunneling]
SSHTunnel1=web%L%8080%bastion%22%intranet%80%ops
SSHTunnel2=%d%1080%other%Infinity
SSHTunnel3=%X%1%h%22
`,
  putty_reg: `Windows Registry Editor Version 5.00\r
\r
${PUTTY}\\Default%20Settings]\r
"HostName"="default"\r
${PUTTY}\\My%20Server]\r
"HostName"="admin@db1"\r
"UserName"="root"\r
"PortNumber"=dword:000008ae\r
"PublicKeyFile"="~/key"\r
"ProxyMethod"=dword:00000006\r
"ProxyHost"="bastion"\r
"PortForwardings"="L8080=intranet:80,R[::1]:9000=local\\\r
   host:3000,D1080,L99999=a:1"\r
${PUTTY}\\proxied]\r
"ProxyMethod"=dword:00000002\r
"ProxyHost"="socks.example"\r
"ProxyPort"=dword:00000438\r
"ProxyPassword"="secret\\\\"\r
"PortNumber"=dword:ffffffff\r
${PUTTY}\\line]\r
"Protocol"="serial"\r
[HKEY_CURRENT_USER\\Other]\r
"HostName"="other"\r
`,
  securecrt: `<?xml version="1.0"?><!DOCTYPE x><!-- <key name="Sessions"/> -->
<VanDyke><key name='sessions'>
  <key name="R&amp;D"><key name="web">
    <string name="Hostname">w&#x31;</string><string name="Protocol Name">SSH2</string>
    <dword name="Port">1</dword><dword name="[SSH2] Port">2222</dword>
    <array name="Description"><string>one</string><string>two</string></array>
    <string name="Firewall Name">Session:\\Inner</string><string name="Password V2">secret</string>
    <string name="Identity Filename V2">~/key::rawkey</string>
  </key></key>
  <key name="inner"><string name="Hostname">i</string><string name="Firewall Name">Session:outer</string></key>
  <key name="outer"><string name="Hostname">o</string><string name="Username">ann</string></key>
  <key name="Default"><string name="Hostname"/></key>
</key></VanDyke>`,
  ssh_config: `User admin
Include gone
Host web *.prod
  HostName 10.0.0.5
  Port 2222
  IdentityFile ~/key
  LocalForward 8080 localhost:80
  RemoteForward 0 localhost:22
  SetEnv A="b c" LC_*=x
Host db
  ProxyJump web,ops@web:2200
  IdentityFile "~/it's gone"
  ForwardAgent yes
Match exec true
  User nobody
Host *
  SendEnv LANG LC_*
  ServerAliveInterval 30
`,
}
