// Finds out which texts a source file requests, as far as that is possible without running it.
import { parseSync, Visitor, type ESTree } from 'vite'

export interface TextRequest {
  /** Undefined if the translate function comes from elsewhere and the key has no namespace. */
  namespace?: string
  /** The key; a `*` replaces each part that is computed. */
  key: string
  /** The names of the parameters; undefined if they are unknown. */
  values?: string[]
}

/**
 * A local name for the translate function. Its position tells in which functions the name is
 * visible.
 */
interface Translator {
  name: string
  namespace: string
  declaredAt: number
}

const DEFAULT_NAMESPACE = 'common'
const RUNTIME_NAMES = ['i18n', 'i18next']

/** Outside a call, only "namespace:group.key" counts as a key, because ids and URLs contain colons, too. */
const NAMED_KEY = /^\w+:\w[\w-]*\.[\w.*-]*$/

/**
 * Walks the tree once and judges the calls afterwards, when all functions and translators are
 * known. Named keys come first in the result, then the calls in source order. A call such as
 * t('hosts:card.title') is reported twice, and only the second request knows its parameters.
 */
export function textRequests(file: string, source: string): TextRequest[] {
  const requests: TextRequest[] = []
  const functions: ESTree.Span[] = []
  const translators: Translator[] = []
  const calls: ESTree.CallExpression[] = []

  const noteFunction = (node: ESTree.Span) => void functions.push(node)
  function noteNamedKeys(node: ESTree.Node) {
    // A final dot marks a prefix that is completed elsewhere: "hosts:state." becomes the key
    // "state.*" in "hosts".
    for (const key of keysOf(node)) if (NAMED_KEY.test(key)) requests.push(splitKey(key.replace(/\.$/, '.*')))
  }

  new Visitor({
    FunctionDeclaration: noteFunction,
    FunctionExpression: noteFunction,
    ArrowFunctionExpression: noteFunction,
    VariableDeclarator: (node) => void translators.push(...translatorsOf(node)),
    CallExpression: (node) => void calls.push(node),
    Literal: noteNamedKeys,
    TemplateLiteral: noteNamedKeys,
  }).visit(parseSync(file, source).program)

  for (const call of calls) {
    const [keyArgument, valuesArgument] = call.arguments
    const name = call.callee.type === 'Identifier' ? call.callee.name : ''
    // A translator is visible to a call if every function around its declaration also surrounds
    // the call. With two components that each declare `t`, a call in the second skips the first
    // one's. Of several visible ones, the last declared wins.
    const bound = translators.findLast(
      (translator) =>
        translator.name === name &&
        functions.every((span) => !holds(span, translator.declaredAt) || holds(span, call.start)),
    )
    const namespace = isRuntimeCall(call) ? DEFAULT_NAMESPACE : bound?.namespace
    // Without a known namespace, only a function called `t` counts, for example one received as a
    // parameter.
    if (!keyArgument || (!namespace && name !== 't')) continue

    const values = valuesArgument ? namesOf(valuesArgument) : []
    for (const key of keysOf(keyArgument)) {
      // The order matters: a namespace within the key overrides that of the translator, and
      // splitKey leaves the property out if there is none. An `ns` parameter makes the namespace
      // unknown.
      requests.push({ namespace: values?.includes('ns') ? undefined : namespace, ...splitKey(key), values })
    }
  }
  return requests
}

/**
 * The end is exclusive, so adjacent spans never share a position.
 */
function holds({ start, end }: ESTree.Span, position: number): boolean {
  return start <= position && position < end
}

function isRuntimeCall({ callee }: ESTree.CallExpression): boolean {
  return (
    callee.type === 'MemberExpression' &&
    callee.object.type === 'Identifier' &&
    RUNTIME_NAMES.includes(callee.object.name) &&
    callee.property.type === 'Identifier' &&
    callee.property.name === 't'
  )
}

/** `const { t } = useTranslation('hosts')`, also with another name for `t`. */
function translatorsOf({ id, init, start }: ESTree.VariableDeclarator): Translator[] {
  if (id.type !== 'ObjectPattern' || init?.type !== 'CallExpression') return []
  if (init.callee.type !== 'Identifier' || init.callee.name !== 'useTranslation') return []
  // No argument means the default namespace, but an argument that cannot be read, such as a
  // variable, gives no translator at all.
  const [namespace] = init.arguments[0] ? keysOf(init.arguments[0]) : [DEFAULT_NAMESPACE]
  return id.properties.flatMap((property) =>
    namespace && property.type === 'Property' && nameOf(property) === 't' && property.value.type === 'Identifier'
      ? [{ name: property.value.name, namespace, declaredAt: start }]
      : [],
  )
}

function keysOf(node: ESTree.Node): string[] {
  switch (node.type) {
    case 'Literal':
      return typeof node.value === 'string' ? [node.value] : []
    case 'TemplateLiteral':
      // `state.${name}.label` becomes "state.*.label".
      return [node.quasis.map((quasi) => quasi.value.raw).join('*')]
    case 'ConditionalExpression':
      return [...keysOf(node.consequent), ...keysOf(node.alternate)]
    case 'LogicalExpression':
      // Either side may be the key; a side that is not a text adds nothing.
      return [...keysOf(node.left), ...keysOf(node.right)]
    default:
      return []
  }
}

function namesOf(node: ESTree.Node): string[] | undefined {
  if (node.type !== 'ObjectExpression') return undefined
  const names = node.properties.map((property) => (property.type === 'Property' ? nameOf(property) : undefined))
  // One spread, quoted or computed name makes the whole list unknown, since a partial list would
  // look complete.
  return names.every((name) => name !== undefined) ? names : undefined
}

function nameOf({ key, computed }: { key: ESTree.Node; computed: boolean }): string | undefined {
  return key.type === 'Identifier' && !computed ? key.name : undefined
}

function splitKey(text: string): Pick<TextRequest, 'namespace' | 'key'> {
  const colon = text.indexOf(':')
  // Only the first colon separates: "hosts:card.title" gives "hosts" and "card.title".
  return colon < 0 ? { key: text } : { namespace: text.slice(0, colon), key: text.slice(colon + 1) }
}
