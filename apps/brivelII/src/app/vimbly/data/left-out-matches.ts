import { computed, inject, resource, type Signal } from '@angular/core';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { hasMatchResult } from '@common/scores';
import type { VimblyFixture, VimblyPost } from '@common/wire/vimbly';
import { ROOM, roomIn } from './fixtures-list';
import { GraphicFixturesService } from './graphic-fixtures.service';
import { sectionOf } from './sections';

/** Of the days that a post shows: how many matches there are, and for how many it has room. */
export interface LeftOut {
  count: number;
  room: number;
  matches: readonly VimblyFixture[];
}

/** Tells which matches have no room in a post. Who chose some themselves knows it. Call it while a screen is made. */
export function leftOutMatches(post: Signal<VimblyPost>): Signal<LeftOut | undefined> {
  const fixtures = inject(GraphicFixturesService);
  const section = computed(() => sectionOf(post(), 'Events')?.data);
  const ofDays = resource({
    // Only a full picture can leave some out.
    params: shallowEqualComputed(() => {
      const { startDate, endDate, eventsList = [] } = section() ?? {};
      const isFull = eventsList.length >= ROOM.Post;
      return startDate && endDate && isFull ? { startDate, endDate, type: post().type } : undefined;
    }),
    loader: async ({ params: { startDate, endDate, type } }) => {
      const found = await fixtures.between(startDate, endDate);
      return found ? found.fixtures.filter((match) => type !== 'results' || hasMatchResult(match)) : [];
    },
  });
  return computed(() => {
    const matches = ofDays.hasValue() ? ofDays.value() : [];
    const shown = (section()?.eventsList ?? []).slice(0, roomIn(post().format));
    const isFirst = shown.every(({ eventFixturedId: id }, at) => id === matches[at]?.eventFixtureId);
    const [count, room] = [matches.length, shown.length];
    return isFirst && count > room ? { count, room, matches } : undefined;
  });
}
