import { computed, linkedSignal } from '@angular/core';

const ROWS_PER_PART = 50;

/**
 * A long list that is drawn in parts while people scroll, because drawing all of it would block the page for seconds.
 * It starts again when `view` changes, for example after a new search. Use `more` for the event of an
 * `ion-infinite-scroll`, and disable that when `isWhole` is true.
 */
export function incrementalList<Row>(allRows: () => readonly Row[] | undefined, view: () => unknown) {
  const drawnCount = linkedSignal({ source: view, computation: () => ROWS_PER_PART });
  return {
    drawn: computed(() => allRows()?.slice(0, drawnCount())),
    isWhole: computed(() => drawnCount() >= (allRows()?.length ?? 0)),
    more: async ({ target }: Event): Promise<void> => {
      drawnCount.update((count) => count + ROWS_PER_PART);
      await (target as HTMLIonInfiniteScrollElement).complete();
    },
  };
}
