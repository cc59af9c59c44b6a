import { computed, inject, resource, type Signal } from '@angular/core';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { hasMatchResult } from '@common/scores';
import type { VimblyFixture, VimblyPost } from '@common/wire/vimbly';
import { MAX_ROWS, maxRowsIn } from './fixtures-list';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { sectionOf } from './sections';

/** How many matches there are in the post's range of days, and how many fit on the post. */
export interface LeftOutMatches {
  count: number;
  room: number;
  matches: readonly VimblyFixture[];
}

/**
 * Finds out whether some matches don't fit on a post. Returns undefined if the person has chosen the matches
 * themselves. Must be called in an injection context.
 */
export function findLeftOutMatches(post: Signal<VimblyPost>): Signal<LeftOutMatches | undefined> {
  const fixtures = inject(GraphicFixturesService);
  const section = computed(() => sectionOf(post(), 'Events')?.data);
  const ofDays = resource({
    // Matches can only be missing if the post is full.
    params: shallowEqualComputed(() => {
      const { startDate, endDate, eventsList = [] } = section() ?? {};
      const isFull = eventsList.length >= MAX_ROWS.Post;
      return startDate && endDate && isFull ? { startDate, endDate, type: post().type } : undefined;
    }),
    loader: async ({ params: { startDate, endDate, type } }) => {
      const found = await fixtures.getMatchesBetween(startDate, endDate);
      return found ? found.fixtures.filter((match) => type !== 'results' || hasMatchResult(match)) : [];
    },
  });
  return computed(() => {
    const matches = ofDays.hasValue() ? ofDays.value() : [];
    const shown = (section()?.eventsList ?? []).slice(0, maxRowsIn(post().format));
    const isFirst = shown.every(({ eventFixturedId: id }, at) => id === matches[at]?.eventFixtureId);
    const [count, room] = [matches.length, shown.length];
    return isFirst && count > room ? { count, room, matches } : undefined;
  });
}
