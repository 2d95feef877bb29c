import { Component, type ReactNode } from 'react'
import { createLogger } from '#core-model/logger'
import { Loading, retryFailedLoads } from './lazy.ts'

interface BoundaryProps {
  /** Used in the log. */
  name: string
  children: ReactNode
  whileLoading?: ReactNode
  whenFailed?: (error: unknown, retry: () => void) => ReactNode
}

const logger = createLogger('routes')

/** Wraps what a feature renders: an error is logged, and does not affect the rest of the window. */
export class Boundary extends Component<BoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {}

  static getDerivedStateFromError = (error: unknown) => ({ failure: { error } })

  override componentDidCatch(error: unknown): void {
    logger.error('feature failed to draw', { feature: this.props.name, error: String(error) })
  }

  #retry = () => {
    retryFailedLoads()
    this.setState({ failure: undefined })
  }

  override render(): ReactNode {
    const { children, whileLoading, whenFailed } = this.props
    const { failure } = this.state
    return failure ? whenFailed?.(failure.error, this.#retry) : <Loading fallback={whileLoading}>{children}</Loading>
  }
}
