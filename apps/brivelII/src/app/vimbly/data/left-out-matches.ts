import { computed, inject, resource, type Signal } from '@angular/core';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { hasMatchResult } from '@common/scores';
import type { VimblyFixture, VimblyPost } from '@common/wire/vimbly';
import { MAX_ROWS, maxRowsIn } from './fixtures-list';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { sectionOf } from './sections';

/** The matches in the post's range of days, if there are more than fit on the post. */
export interface LeftOutMatches {
  count: number;
  /** How many matches fit on the post. */
  room: number;
  matches: readonly VimblyFixture[];
}

/**
 * Finds out whether some matches don't fit on a post. Returns undefined if the user has chosen the matches
 * themselves. Must be called in an injection context.
 */
export function findLeftOutMatches(post: Signal<VimblyPost>): Signal<LeftOutMatches | undefined> {
  const fixtures = inject(GraphicFixturesService);
  const matchList = computed(() => sectionOf(post(), 'Events')?.data);
  const matchesOfDays = resource({
    // Matches can only be missing if the post is full.
    params: shallowEqualComputed(() => {
      const { startDate, endDate, eventsList = [] } = matchList() ?? {};
      const isFull = eventsList.length >= MAX_ROWS.Post;
      return startDate && endDate && isFull ? { startDate, endDate, type: post().type } : undefined;
    }),
    loader: async ({ params: { startDate, endDate, type } }) => {
      const found = await fixtures.getMatchesBetween(startDate, endDate);
      if (!found) return [];
      return type === 'results' ? found.fixtures.filter(hasMatchResult) : found.fixtures;
    },
  });
  return computed(() => {
    const matches = matchesOfDays.hasValue() ? matchesOfDays.value() : [];
    const shownEntries = (matchList()?.eventsList ?? []).slice(0, maxRowsIn(post().format));
    const areFirstMatches = shownEntries.every(
      ({ eventFixturedId }, index) => eventFixturedId === matches[index]?.eventFixtureId,
    );
    const count = matches.length;
    const room = shownEntries.length;
    return areFirstMatches && count > room ? { count, room, matches } : undefined;
  });
}
