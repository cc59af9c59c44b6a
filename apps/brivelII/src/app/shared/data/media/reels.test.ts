import { expect, it } from 'vitest';
import { type Reel, sortReels } from './reels.service';

it.each([
  ['by priority', undefined, [1, 2, 10]],
  ['with the watched ones last, and otherwise as texts', ['1'], [10, 2, 1]],
])('sorts reels %s', (_, watched, order) => {
  const reels = [10, 1, 2].map((priority) => ({ customPracticeId: priority, priority }) as Reel);
  expect(sortReels(reels, watched).map(({ priority }) => priority)).toEqual(order);
});
