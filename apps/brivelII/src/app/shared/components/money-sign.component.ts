import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { currencySymbol } from '../data/texts';

/** The sign of the club's own currency, for the small marks that say who has paid. */
@Component({ selector: 'app-money-sign', template: '{{ sign() }}' })
export class MoneySignComponent {
  private readonly club = toSignal(inject(ClubService).currentClub);
  protected readonly sign = computed(() => {
    const symbol = currencySymbol(this.club()?.currency || 'gbp');
    // A code has no room there.
    return symbol.length === 1 ? symbol : '¤';
  });
}
