import { computed, linkedSignal } from '@angular/core';

const PART = 50;

/**
 * A long list that is drawn in parts while people scroll, because drawing all of it would block the page for seconds.
 * It starts again when `view` changes, for example after a new search. Use `more` for the event of an
 * `ion-infinite-scroll`, and disable that when `isWhole` is true.
 */
export function incrementalList<T>(all: () => readonly T[] | undefined, view: () => unknown) {
  const count = linkedSignal({ source: view, computation: () => PART });
  return {
    drawn: computed(() => all()?.slice(0, count())),
    isWhole: computed(() => count() >= (all()?.length ?? 0)),
    more: async ({ target }: Event): Promise<void> => {
      count.update((drawn) => drawn + PART);
      await (target as HTMLIonInfiniteScrollElement).complete();
    },
  };
}
