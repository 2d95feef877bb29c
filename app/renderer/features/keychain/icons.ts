import { AtSign, FileBadge } from 'lucide-react'
import { KeychainIcon, icon } from '../../kit/icons.tsx'

export const ITEM_ICONS = { keys: KeychainIcon, identities: icon(AtSign), certificates: icon(FileBadge) }
