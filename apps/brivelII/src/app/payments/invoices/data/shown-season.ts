import { computed, inject, linkedSignal, resource, type Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { Loadable } from '@common/loadable';
import type { ClubSeason } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';

export interface SeasonChoice {
  seasons: Signal<ClubSeason[]>;
  /** The selected season, or null if the club has none. */
  season: Signal<Loadable<ClubSeason | null>>;
  selectSeason: (season: ClubSeason) => void;
  reloadSeasons: () => void;
}

/** The season that a page shows: at first the current one, until the user selects another. */
export function createSeasonChoice(): SeasonChoice {
  const cps = inject(ClubProductsService);
  const club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  const code = computed(() => club().club);
  const loading = resource({
    params: shallowEqualComputed(() => code() || undefined),
    loader: async () => {
      const [seasons, current] = await Promise.all([cps.getAllClubSeasons(), cps.getCurrentClubSeason()]);
      return seasons && { seasons, current };
    },
  });
  const chosen = linkedSignal<string, ClubSeason | undefined>({
    source: code,
    computation: () => undefined,
  });
  return {
    seasons: computed(() => (loading.value() || undefined)?.seasons ?? []),
    season: computed(() => {
      const known = loading.isLoading() ? undefined : loading.value();
      return chosen() ?? (known && known.current);
    }),
    selectSeason: (season) => chosen.set(season),
    reloadSeasons: () => loading.reload(),
  };
}
