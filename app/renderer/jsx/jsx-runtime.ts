import type { ElementType } from 'react'
import * as react from 'react/jsx-runtime'
import { shownText } from '#core-model/text/shown-name'

// Every element of the window is made here. Most of what it shows was written by somebody else: hosts, files, web pages
// and colleagues. So whatever would make a text look like another one is written out, wherever the text stands.

export { Fragment, type JSX } from 'react'

export const jsx = (...[type, props, key]: Parameters<typeof react.jsx>) =>
  react.jsx(type, shownProps(type, Object(props)), key)

export const jsxs = (...[type, props, key]: Parameters<typeof react.jsxs>) =>
  react.jsxs(type, shownProps(type, Object(props)), key)

/** Our own components get their texts as they are, since they may compare or copy them. Those of libraries do not. */
export function shownProps(type: ElementType, props: { children?: unknown; title?: unknown }): object {
  if (typeof type === 'function') return props
  const children = shown(props.children)
  const title = shown(props.title)
  if (children === props.children && title === props.title) return props
  return { ...props, ...(children !== undefined && { children }), ...(title !== undefined && { title }) }
}

/** React remembers a list that it has checked, so one without a change stays the same. */
function shown(value: unknown): unknown {
  if (typeof value === 'string') return shownText(value)
  if (!Array.isArray(value)) return value
  const all = value.map(shown)
  return all.every((item, at) => item === value[at]) ? value : all
}
