import { computed, linkedSignal } from '@angular/core';

const PART = 50;

/**
 * A list of hundreds, drawn as far as the person goes: all at once would hold up the page for seconds. It begins anew with
 * another `view`, such as a search. Pass `more` to an `ion-infinite-scroll`, which is off once the list `isWhole`.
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
