import * as react from 'react/jsx-dev-runtime'
import { shownProps } from './jsx-runtime.ts'

export { Fragment, type JSX } from 'react'

/** For development, where React is also told where an element comes from. */
export const jsxDEV = (...[type, props, ...rest]: Parameters<typeof react.jsxDEV>) =>
  react.jsxDEV(type, shownProps(type, Object(props)), ...rest)
