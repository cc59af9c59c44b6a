/*
 * Shows a product with a price line that depends on how many prices a member can choose from. With
 * a single price, the card shows the product's own cost and payment plan; with more, it shows the
 * lowest total as a "from" price. The count and the lowest total use the same filtered list of
 * concessions, so they agree. Team names, sale start and minimum age are only rendered for club
 * administrators.
 */
import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { StoreImageComponent } from '@app/shared/components/store-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { planTotal } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { getProductPictureUrl } from '../../products/data/product-picture';
import type { InvoicedMembership } from '../data/buy-product.service';

/** A product as a card, with its picture, name and price. */
@Component({
  selector: 'app-membership-product',
  imports: [ionic, DateTimePipe, MoneyPipe, PaymentStringPipe, SafePipe, StoreImageComponent, TranslatePipe],
  template: `
    @let sold = product();
    @if (pictureUrl(); as address) {
      <app-store-image [notAvatar]="true" [liveSourceChanger]="address" />
    }
    <div>
      <h3 [innerHTML]="groupDisplayName() || sold.title | safe: 'html'"></h3>
      <p class="soft">
        @if (priceCount() === 1) {
          {{ sold.cost | money: currency() : true }}{{ paymentPlan() | paymentString: currency() }}
        } @else {
          {{ 'payments.memberships.from' | translate: { price: lowestTotal() | money: currency() : true } }}
        }
        @if (sold.availableUntilTimestamp > 1) {
          ·
          {{
            'payments.memberships.until'
              | translate: { day: sold.availableUntilTimestamp | dateTime: 'toFormat' : 'd MMM' }
          }}
        }
      </p>
      @if (existingMembership(); as membership) {
        <span
          class="chip"
          [class.paid]="!membership.dueInvoice && !membership.pendingStatusKey"
          [class.due]="!!membership.dueInvoice"
          >{{
            membership.pendingStatusKey ?? 'payments.memberships.' + (membership.dueInvoice ? 'due' : 'held')
              | translate
          }}</span
        >
      }
      @if (rights().clubAdmin) {
        @if (sold.treasurerProduct) {
          <span class="chip">{{ 'payments.memberships.treasurerOnly' | translate }}</span>
        }
        @if (teamNames().length) {
          <p class="soft">
            {{ 'payments.memberships.forTeams' | translate: { teams: teamNames().join(', ') } }}
          </p>
        }
        @if (joinedTeamNames().length) {
          <p class="soft">
            {{ 'payments.memberships.joins' | translate: { teams: joinedTeamNames().join(', ') } }}
          </p>
        }
        @if (sold.availableFromTimestamp > 1) {
          <p class="soft">
            {{
              'payments.memberships.soldFrom'
                | translate: { day: sold.availableFromTimestamp | dateTime: 'toFormat' : 'd MMM yyyy' }
            }}
          </p>
        }
        @if ((sold.displayOptions?.minimumAge ?? -1) > 0) {
          <p class="soft">
            {{ 'payments.memberships.minimumAge' | translate: { age: sold.displayOptions?.minimumAge } }}
          </p>
        }
      }
    </div>
    <ion-icon name="chevron-forward" size="small" aria-hidden="true" />
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    div {
      flex: 1;
      min-inline-size: 0;
    }
    h3 {
      font: var(--text-name);
      overflow-wrap: anywhere;
    }
    app-store-image {
      flex: none;
      inline-size: 64px;
      block-size: 64px;
      overflow: hidden;
      border-radius: var(--radius-control);
    }
  `,
})
export class MembershipProductCardComponent {
  /**
   * Decides about the extra lines for administrators, independently of `adminView`, which only
   * affects the concessions.
   */
  protected readonly rights = inject(RightsService).rights;

  readonly product = input.required<Product>();
  readonly currentClub = input.required<ClubRecord>();
  /**
   * Needed to turn team ids into names. With the empty default, the lines about teams don't
   * appear.
   */
  readonly contactLabels = input<ContactLabel[]>([]);
  /**
   * The transform lets a parent write the bare attribute `adminView`, whose empty text then counts
   * as true.
   */
  readonly adminView = input(false, { transform: booleanAttribute });
  /** The product's name within its group. */
  readonly groupDisplayName = input('');

  /** The membership that the person already has, or still has to pay for. */
  readonly existingMembership = input<InvoicedMembership>();

  /**
   * An empty currency also falls back to `gbp`, which `??` wouldn't do.
   */
  protected readonly currency = computed(() => this.currentClub().currency || 'gbp');
  /**
   * Drops deleted concessions, which have a `deletedTimestamp` other than -1. Those for the
   * treasurer only count in the admin view: with one ordinary and one treasurer concession, a
   * member sees two prices including the product's own, and an administrator's view has three.
   */
  private readonly concessions = computed(() =>
    this.product().concessionaryProducts.filter(
      ({ deletedTimestamp, treasurerProduct }) =>
        deletedTimestamp === -1 && (this.adminView() || !treasurerProduct),
    ),
  );
  /** The number of prices that a member can choose from. */
  protected readonly priceCount = computed(() => 1 + this.concessions().length);
  /** The lowest price, with all instalments added up. The amount of one instalment would look too cheap. */
  protected readonly lowestTotal = computed(() => {
    const product = this.product();
    // A concession without its own instalment cost takes the product's, and the number of
    // instalments always comes from the product. If the product has 5 instalments of 20, a
    // concession with an instalment cost of 12 is totalled with 12 and 5, and one without is
    // totalled with 20 and 5. An instalment cost of 0 is kept.
    const totals = [product, ...this.concessions()].map((price) =>
      planTotal({
        cost: price.cost,
        instalmentCost: price.instalmentCost ?? product.instalmentCost,
        instalmentCount: product.instalmentCount,
      }),
    );
    // The product itself is in the list, so there is at least one total. `Math.min` without
    // arguments would return Infinity.
    return Math.min(...totals);
  });
  /**
   * Copies the product to replace null display options with undefined, and leaves the input itself
   * unchanged.
   */
  protected readonly paymentPlan = computed(() => {
    const product = this.product();
    return { ...product, displayOptions: product.displayOptions ?? undefined };
  });
  /**
   * Without an address, the card leaves out the image.
   */
  protected readonly pictureUrl = computed(() => getProductPictureUrl(this.product().clubMedias));
  protected readonly teamNames = computed(() => this.getTeamNames(this.product().contactLabelIds));
  /**
   * The ids may be missing on a product, which then counts as joining no teams.
   */
  protected readonly joinedTeamNames = computed(() =>
    this.getTeamNames(this.product().boughtContactLabelIds ?? []),
  );

  /**
   * Keeps the order of the ids and skips those without a matching label, because `flatMap`
   * flattens the empty array away. With the ids 4 and 9 and a label only for 4, the result holds
   * one name, so no gap appears in the joined text.
   */
  private getTeamNames(teamIds: readonly number[]): string[] {
    const teams = this.contactLabels();
    return teamIds.flatMap(
      (teamId) => teams.find(({ contactLabelId }) => contactLabelId === teamId)?.name ?? [],
    );
  }
}
