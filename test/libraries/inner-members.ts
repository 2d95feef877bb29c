/** Functions, lists and objects of the platform. They are not asked for their own members. */
type Known =
  | ((...input: never) => unknown)
  | readonly unknown[]
  | ArrayBufferView
  | { addEventListener: unknown }
  | { addListener: unknown }

/**
 * What `typeof` says of a member, or the same question for each of its own members. "any" stands for those that need not
 * have a value. A function may only return objects that are asked as well (`Asked`): otherwise this does not compile.
 */
type Question<Member, Asked> = undefined extends Member
  ? 'any'
  : Member extends (...input: never) => infer Result
    ? [Extract<Result, object>] extends [Known | Asked]
      ? 'function'
      : never
    : Member extends string
      ? 'string'
      : Member extends number
        ? 'number'
        : Member extends boolean
          ? 'boolean'
          : Member extends Known
            ? 'object'
            : number extends keyof Member
              ? 'object'
              : Questions<Member, Asked>

/**
 * Asks for all internal members that we use of each kind of object. A new one does not compile until it is asked for.
 */
export type Questions<Described, Asked = Described[keyof Described]> = {
  [Name in keyof Described]-?: Question<Described[Name], Asked>
}

/** Returns the paths of members that a library no longer has, or that have become something else. */
export function changedMembers(owner: unknown, questions: object, path = ''): string[] {
  return Object.entries(questions).flatMap(([name, question]: [string, unknown]) => {
    const at = path + name
    if (!(Object(owner) === owner && name in Object(owner))) return `${at} is missing`
    const member: unknown = Reflect.get(Object(owner), name)
    if (typeof question === 'object' && question) return changedMembers(member, question, `${at}.`)
    return question === 'any' || question === typeof member ? [] : `${at} is a ${typeof member}`
  })
}
