import { afterEach, expect, it, vi } from 'vitest';
import { watchFullyVisible } from './fully-visible';

afterEach(() => vi.unstubAllGlobals());

it('reports all slides that are fully visible, and nothing while scrolling between two slides', () => {
  const row = document.createElement('div');
  row.append(...[0, 1, 2].map(() => document.createElement('p')));
  let see: (ratios: Record<number, number>) => void = () => undefined;
  class Observer {
    constructor(tell: (entries: object[]) => void) {
      see = (ratios) =>
        tell(
          Object.entries(ratios).map(([place, intersectionRatio]) => ({
            target: row.children[Number(place)],
            intersectionRatio,
          })),
        );
    }
    observe = () => undefined;
  }
  vi.stubGlobal('IntersectionObserver', Observer);
  const report = vi.fn();
  watchFullyVisible(row, report);

  see({ 0: 1, 1: 0.1, 2: 0 });
  see({ 0: 0.6 });
  see({ 1: 0.99 });
  see({ 2: 1 });
  expect(report.mock.calls).toEqual([
    [0, 0],
    [1, 1],
    [1, 2],
  ]);
});
