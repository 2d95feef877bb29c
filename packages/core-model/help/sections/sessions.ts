/*
 * Holds the help for what a user meets around a running session: opening a serial line, sharing,
 * answering prompts while connecting, asking the AI panel, and changing the look of one session.
 * Each section is built once at module load and stands alone, with no shared state. Only the
 * appearance section looks limits up from the settings, for font size, line height and scrollback.
 * Elsewhere the numbers and defaults are part of the sentences.
 */
import { range, setting } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * The order of entries matters to the reader: the default of serial.port points to “the path
 * below”, so serial.path has to follow it. Where desktop and mobile start with different values,
 * as for the baud rate, one default string names both. The common 8N1 setting puts 10 bits on the
 * wire for each character, counting the start and stop bit, so 9600 baud carries at most 960
 * characters a second. The custom range of 50 to 4000000 is plain text here.
 */
export const serialForm = section('Serial connection', 'Hosts › New › Serial connection…', {
  'serial.port': {
    label: 'Port',
    summary: 'The serial port or USB-serial adapter to open.',
    default: 'On desktop, “Other device…” with the path below.',
    altLabels: ['Devices'],
  },
  'serial.path': {
    label: 'Device path',
    summary: "The system's name for a port that the list does not show.",
    default: '/dev/ttyUSB0, or COM1 on Windows.',
    example: '/dev/ttyUSB0 on Linux, /dev/tty.usbserial-1410 on macOS, COM3 on Windows',
    apps: 'desktop',
  },
  'serial.baud': {
    label: 'Baud rate',
    summary: 'The speed of the line. It must match the device exactly, or you see garbled text or nothing.',
    default: '115200 on desktop, 9600 on mobile.',
    example: '9600 for many network consoles, 115200 for most development boards',
  },
  'serial.customBaud': {
    label: 'Custom baud rate',
    summary: 'A speed that the list does not offer: a whole number from 50 to 4000000.',
    example: '250000',
  },
  'serial.dataBits': {
    label: 'Data bits',
    summary: 'How many bits each character has. Nearly every device uses 8, with no parity and 1 stop bit (“8N1”).',
    default: '8.',
  },
  'serial.stopBits': {
    label: 'Stop bits',
    summary: 'How many bits mark the end of each character. It must match the device; nearly all use 1.',
    default: '1.',
  },
  'serial.parity': {
    label: 'Parity',
    summary: 'An extra bit that checks each character. It must match the device; nearly all use none.',
    default: 'None.',
  },
  'serial.flow': {
    label: 'Flow control',
    summary:
      'How either side tells the other to wait: not at all, over separate wires (RTS/CTS), or with control characters (XON/XOFF). It must match the device.',
    default: 'None.',
  },
})

/**
 * The invite link's summary quotes the label “Link works for”, and the guest rule quotes its two
 * choices, so renaming any of them in the interface means changing these sentences too. The expiry
 * and the watch-only rule are described as enforced by the server, not just hidden in the window.
 * In a web address the part after # is not sent with the request, which is why the decryption key
 * sits there.
 */
export const shareSession = section('Share a session', "A session's menu › Share; Sessions › Join a shared session", {
  'share.linkWorksFor': {
    label: 'Link works for',
    summary:
      'How long the invite link lets guests in: 1 hour, 24 hours or 7 days. When the time is up the share ends for everyone, and the server refuses anyone who still has the link. Sharing again makes a new link.',
    default: '24 hours.',
    apps: 'desktop',
  },
  'share.guestsCan': {
    label: 'Guests can',
    summary:
      'With “Watch only”, guests see the terminal and cannot type; nobody can be given control, and the server refuses it as well. With “Watch, and ask you for control”, a guest types only once you give them control, which you can take back at any time.',
    default: 'Watch only.',
    apps: 'desktop',
  },
  'share.inviteLink': {
    label: 'Invite link',
    summary:
      'The link a guest joins with. They need an account on the same server, and the person sharing lets them in. It works for the time chosen in “Link works for”, and stops for good when sharing stops or the session closes.',
    example: 'https://sync.example.com/share/…#…',
    caution:
      'The part after # is the key that decrypts the session, so send the link privately. Anyone who has it and an account on the server can ask to join.',
  },
})

/**
 * Two lifetimes must not be mixed up here. A typed password or remembered passphrase stays in
 * memory until the app locks or closes, or the user logs out, while “Save to host” writes to the
 * vault, and only after the login succeeds. The save goes to the identity first: if three hosts
 * share one identity, one save serves all three, and a host without an identity keeps its own. The
 * compose field is keyed under terminal. but stands here because it also answers a password
 * prompt.
 */
export const prompts = section('Prompts while connecting', 'Shown when a connection needs an answer', {
  'prompt.password': {
    label: 'Password',
    summary:
      'The password of your account on the server named in the title. When the server asks a question of its own, the field shows its wording with an “Asked by the server” badge.',
    caution:
      'What you type is kept in memory, so that reconnecting, SFTP and port forwards to this host do not ask again. It is forgotten when the app locks or closes, or you log out.',
  },
  'terminal.composeHide': {
    label: 'Hide what I type',
    summary:
      'Turns the compose field into a one-line password field. Its text is typed at the prompt exactly as it is, without Enter and never as a paste. It turns on automatically when you open the field while the host asks for a password.',
    default: 'Off; on when the host is asking for a password.',
    apps: 'mobile',
  },
  'prompt.savePassword': {
    label: 'Save to host',
    summary:
      "Saves the password once the login succeeds: on the host's identity if it uses one, so that every host sharing that identity gets it, otherwise on the host.",
    default: 'Off.',
    caution:
      'A saved password is stored in the vault and syncs with it. In a team vault, teammates who can open the vault can use it.',
  },
  'prompt.passphrase': {
    label: 'Passphrase',
    summary: 'Unlocks the private key named in the title. It is not the password of your account on the server.',
  },
  'prompt.rememberPassphrase': {
    label: 'Remember for this session',
    summary:
      'Keeps the passphrase in memory until the app locks or closes, or you log out. It is never written to disk.',
    default: 'Off; on during a run on many hosts.',
  },
})

/**
 * The first two entries describe one path: a request becomes a draft, and the draft is inserted
 * without Enter, so the user has the last word. The third is separate and sends more, since it
 * adds the text selected before the panel opened. What leaves the device therefore differs between
 * the entries, and a change to what is sent has to be reflected in the right one.
 */
export const aiPanel = section('AI panel', "A terminal's AI button (when AI is set up in Settings › AI)", {
  'aiPanel.command': {
    label: 'What do you want to do?',
    summary:
      'Describe the task in plain words, and your AI provider writes a shell command for it. Only your request is sent, nothing from the terminal. The command is shown for you to edit; the app never runs it.',
    example: 'Find files over 100 MB changed this week',
    altLabels: ['Write a command'],
  },
  'aiPanel.draft': {
    label: 'Command (you can edit it before inserting)',
    summary: 'The command the AI wrote. “Insert at prompt” types it into this terminal without pressing Enter.',
    caution: 'An AI can be wrong. Read the command before you run it.',
  },
  'aiPanel.ask': {
    label: 'Your question',
    summary:
      'Your question is sent to your AI provider with the text you selected in the terminal before opening the panel, at most about 8,000 characters. Nothing else from the terminal is sent.',
    example: 'What does this error mean?',
    caution: 'If the selection holds a password or a key, it can leave this device.',
    altLabels: ['Explain or ask'],
  },
})

/**
 * The defaults show how each value is resolved. Theme, font, font size, line height and smart
 * highlighting fall back to the host's value and then to the app's; the rest go straight to the
 * app setting. A session font size of 16 thus wins over 14 on the host and 12 in the app, and is
 * gone once the session closes. The theme is worded differently because it lasts until the pane
 * closes. The range lookups use the ids of the app settings, such as fontSize, not the session.
 * keys of these entries.
 */
export const sessionAppearance = section('Session appearance', "A terminal's menu › Session appearance…", {
  'session.theme': {
    label: 'Theme',
    summary:
      "The colours of this one session. They win over the host's and the app's theme until the pane closes, and are saved nowhere.",
    default: "The host's theme, else the app's.",
    apps: 'desktop',
  },
  'session.font': {
    label: 'Font',
    summary: 'The typeface of this one session. It lasts until the session closes and changes no setting.',
    default: "The host's font, else the app's.",
  },
  'session.fontSize': {
    label: 'Font size',
    summary: `The text size of this one session, ${range(setting('fontSize'))} pixels. It lasts until the session closes and changes no setting. On the phone, pinching the terminal changes it too.`,
    default: "The host's size, else the app's.",
  },
  'session.lineHeight': {
    label: 'Line height',
    summary: `The line spacing of this one session, as a multiple of the font size, ${range(setting('lineHeight'))}. It lasts until the session closes and changes no setting.`,
    default: "The host's value, else the app's.",
  },
  'session.boldText': {
    label: 'Bold text',
    summary:
      'Off, this one session draws bold text at normal weight. It lasts until the session closes and changes no setting.',
    default: 'The app setting.',
    apps: 'mobile',
  },
  'session.boldIsBright': {
    label: 'Bold text uses bright colours',
    summary:
      'Draws bold text in the bright variant of its colour, in this one session. It lasts until the session closes and changes no setting.',
    default: 'The app setting.',
  },
  'session.smartHighlight': {
    label: 'Smart highlighting',
    summary:
      'Turns the colouring of recognised output on or off until this session closes. Which kinds are coloured stays as set in Settings › Terminal.',
    default: "The host's setting, else the app's.",
  },
  'session.cursorStyle': {
    label: 'Cursor',
    summary:
      'The cursor of this one session: a filled block, an underline or a thin bar. It lasts until the session closes and changes no setting.',
    default: 'The app setting.',
  },
  'session.cursorBlink': {
    label: 'Blinking cursor',
    summary: 'Whether the cursor blinks in this one session. It lasts until the session closes and changes no setting.',
    default: 'The app setting.',
  },
  'session.scrollback': {
    label: 'Scrollback lines',
    summary: `How many lines of past output this one session keeps, ${range(setting('scrollback'), true)}. It lasts until the session closes and changes no setting.`,
    default: 'The app setting.',
  },
  'session.bell': {
    label: 'Bell',
    summary:
      'What the bell does in this one session: a flash, a sound (a vibration on the phone) or nothing. It lasts until the session closes and changes no setting.',
    default: 'The app setting.',
  },
})
