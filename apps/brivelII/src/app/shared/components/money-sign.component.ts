import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { currencySymbol } from '../data/texts';

/** The symbol of the club's currency, for the small badges on the photos of members who have paid. */
@Component({ selector: 'app-money-sign', template: '{{ currencySign() }}' })
export class MoneySignComponent {
  private readonly club = toSignal(inject(ClubService).currentClub);
  protected readonly currencySign = computed(() => {
    const symbol = currencySymbol(this.club()?.currency || 'gbp');
    // Use a general symbol if the currency only has a code, because there is room for one character only.
    return symbol.length === 1 ? symbol : '¤';
  });
}
