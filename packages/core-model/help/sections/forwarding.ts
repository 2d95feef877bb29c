import { Port } from '../../base.ts'
import { range } from '../limits.ts'
import { section } from '../entry.ts'

export const forwardRule = section('Port forwarding rule', 'Port forwarding › New rule', {
  'forward.kind': {
    label: 'What kind of tunnel?',
    summary:
      "Local (-L) opens a port on this device that reaches a service on the host's side. Remote (-R) opens a port on the host that reaches a service on this device. Dynamic (-D) is a SOCKS proxy on this device that sends any program's traffic out through the host.",
    default: 'Local.',
    altLabels: ['Type'],
  },
  'forward.host': {
    label: 'Host',
    summary: "The saved host the tunnel runs through. The rule connects with that host's saved login.",
  },
  'forward.name': {
    label: 'Rule name',
    summary: 'The name of the rule in your list. Required, up to 256 characters.',
    example: 'Staging database',
  },
  'forward.bindAddress': {
    label: 'Bind address',
    summary:
      "The address the tunnel listens on: on this device for a local or dynamic rule, on the host for a remote rule. 127.0.0.1 means that machine only, 0.0.0.0 every network it is on. For a remote rule it is only a request: the server's GatewayPorts setting decides, and most servers keep the port on their own 127.0.0.1.",
    default: '127.0.0.1 (also used when the field is left empty).',
    example: '127.0.0.1',
    caution:
      'Any address other than 127.0.0.1 or localhost lets other devices use the tunnel without a password. Such a rule starts only after you approve it on this device, and again after every change.',
  },
  'forward.bindPort': {
    label: 'Local port',
    summary: `The port the tunnel listens on: on this device for a local or dynamic rule, on the host for a remote rule. This is the port your program connects to. ${range(Port)}.`,
    example: '5432',
    caution: 'Ports below 1024 usually need administrator rights, and a port that is already in use cannot be opened.',
    altLabels: ['Remote port'],
  },
  'forward.destHost': {
    label: 'Destination host',
    summary:
      'Where the traffic goes. For a local rule it is seen from the host: localhost is the host itself, and a private name is resolved there. For a remote rule it is seen from this device. A dynamic rule has no destination.',
    example: 'localhost, or db.internal',
  },
  'forward.destPort': {
    label: 'Destination port',
    summary: `The port of the service at the destination, ${range(Port)}.`,
    example: '5432 for PostgreSQL, 80 for a web server',
  },
  'forward.autoStart': {
    label: 'Auto-start',
    summary:
      'When the rule starts automatically: never, each time its host connects, or when the app opens. You can always start and stop it by hand.',
    default: 'Never: you start it by hand.',
    caution:
      'A rule that starts with the app connects without asking, and waits with “Needs input” when its key needs a passphrase. A rule from a team or shared vault, one that an import or a restore brought, and one whose port other devices can reach wait with “Needs approval” until you approve them on this device, and again after every change.',
  },
})
