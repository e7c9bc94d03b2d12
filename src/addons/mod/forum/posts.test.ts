/*
 * Checks how replies are arranged in the three orders, using trees drawn as text such as
 * "reply2(reply3 edit2)".
 */
import { expect, test } from 'vitest'
import { arrangeReplies, extractStartingPost, keyOf, type Branch, type ShownPost } from './posts'

/**
 * Holds just the fields that sorting and nesting read; the cast covers the rest.
 */
const post = (id: number | false, parent: number, created: number) =>
  ({ id, parent, created }) as ShownPost

const draw = (branches: Branch[]): string =>
  branches
    .map(({ post, children }) => keyOf(post) + (children.length ? `(${draw(children)})` : ''))
    .join(' ')

test.each([
  ['flat-oldest', 'reply3 reply2 reply4 edit2'],
  ['flat-newest', 'edit2 reply4 reply3 reply2'],
  ['nested', 'reply2(reply3 edit2) reply4'],
] as const)('"%s" places a waiting reply, and two of the same second', (order, expected) => {
  // Replies 3 and 2 share second 20, so the flat orders keep their input order, while nesting must
  // put parent 2 first.
  const onSite = [post(4, 1, 30), post(3, 2, 20), post(2, 1, 20), post(1, 0, 10)]
  const { first, replies } = extractStartingPost([post(false, 2, 15_000), ...onSite])
  expect(first?.id).toBe(1)
  expect(draw(arrangeReplies(replies, order, 1))).toBe(expected)
})

test('a reply that is too deep is drawn higher up, and still answers its own post', () => {
  // Five levels fit, so 6, 7 and the waiting reply all end up under 5; the key edit7 proves that
  // its parent stayed 7.
  const chain = [2, 3, 4, 5, 6, 7].map((id) => post(id, id - 1, id))
  expect(draw(arrangeReplies([...chain, post(false, 7, 8000)], 'nested', 1))).toBe(
    'reply2(reply3(reply4(reply5(reply6 reply7 edit7))))',
  )
})
