import { lazyNamed } from '../../frame/lazy.ts'
import { useAiPreview } from '../../workspace/ai/preview.ts'

const AiSendPreview = lazyNamed(() => import('./AiSendPreview.tsx'), 'AiSendPreview')

export function AiPreviewHost() {
  const current = useAiPreview((state) => state.current)
  // Keyed by nonce, because one request may replace another.
  return current && <AiSendPreview key={current.preview.nonce} {...current} />
}
