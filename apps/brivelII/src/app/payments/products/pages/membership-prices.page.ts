/*
 * Splits one product into its price options and renders the same card component for each of them.
 * The card class comes from a lazy signal, so the template shows no cards until that signal has a
 * value. The current club is passed to every card, and the cards are rebuilt from the product and
 * the club whenever either changes.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService, noClub } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { priceOptionsOf } from '../../invoices/data/membership-options';
import { teamsToJoin } from '../../invoices/invoices.screens';

/** Previews a membership with all its prices, as members will see it. */
@Component({
  selector: 'app-membership-prices',
  imports: [ionic, ModalHeadComponent, NgComponentOutlet, TranslatePipe],
  template: `
    <app-modal-head [title]="product().title" />
    <ion-content>
      <p>
        <span class="chip">{{ 'payments.memberships.preview' | translate }}</span>
      </p>
      @if (cardComponent(); as card) {
        @for (inputs of cardInputs(); track $index) {
          <ng-container *ngComponentOutlet="card; inputs: inputs" />
        }
      }
    </ion-content>
  `,
})
export class MembershipPricesPage extends ModalScreen<void> {
  readonly product = input.required<Product>();

  /**
   * Starting with `noClub` gives the cards a defined club even before the service has emitted one.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly cardComponent = lazySignal(teamsToJoin);
  /**
   * The keys have to match the input names of the card, because `NgComponentOutlet` sets them by
   * name. An option with two label ids gets `selectNotBuy: true`, one with a single id gets false.
   */
  protected readonly cardInputs = computed(() =>
    priceOptionsOf(this.product(), true).map((option) => ({
      product: option,
      currentClub: this.club(),
      previewFromProducts: true,
      selectNotBuy: option.boughtContactLabelIds.length > 1,
    })),
  );
}
