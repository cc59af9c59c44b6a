import { computed, inject, linkedSignal, resource, type Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { Loadable } from '@common/loadable';
import type { ClubSeason } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';

/** The seasons that a page offers, and the one that it shows. */
export interface SeasonChoice {
  seasons: Signal<ClubSeason[]>;
  /** The selected season, or null if the club has none. */
  season: Signal<Loadable<ClubSeason | null>>;
  selectSeason: (season: ClubSeason) => void;
  reloadSeasons: () => void;
}

/** Lets a page show one season: at first the current one, until the user selects another. */
export function createSeasonChoice(): SeasonChoice {
  const products = inject(ClubProductsService);
  const club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  const clubCode = computed(() => club().club);
  const seasonsResource = resource({
    params: shallowEqualComputed(() => clubCode() || undefined),
    loader: async () => {
      const [seasons, currentSeason] = await Promise.all([
        products.getAllClubSeasons(),
        products.getCurrentClubSeason(),
      ]);
      return seasons ? { seasons, currentSeason } : false;
    },
  });
  // The selection is reset when the user opens another club.
  const selectedSeason = linkedSignal<string, ClubSeason | undefined>({
    source: clubCode,
    computation: () => undefined,
  });
  return {
    seasons: computed(() => (seasonsResource.value() || undefined)?.seasons ?? []),
    season: computed(() => {
      const loadedSeasons = seasonsResource.isLoading() ? undefined : seasonsResource.value();
      const currentSeason = loadedSeasons ? loadedSeasons.currentSeason : loadedSeasons;
      return selectedSeason() ?? currentSeason;
    }),
    selectSeason: (season) => selectedSeason.set(season),
    reloadSeasons: () => seasonsResource.reload(),
  };
}
