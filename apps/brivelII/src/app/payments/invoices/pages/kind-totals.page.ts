/*
 * Turns totals that the opener has already calculated into table rows with readable labels. Only
 * the season titles are loaded here, while the totals, product types and currency arrive as
 * inputs. The rows don't wait for the seasons: they appear at once and are computed again when the
 * titles arrive.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ProductTypeRecord } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import type { ProductTypeTotals } from '../data/report-rows';

/** Shows how much the club has earned with each type of product in each season. */
@Component({
  selector: 'app-kind-totals',
  imports: [ionic, ModalHeadComponent, MoneyPipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'paymentCentre.byKind' | translate" />
    <ion-content>
      <div class="card list">
        <table class="grid">
          <thead>
            <tr>
              <th scope="col">{{ 'paymentCentre.kind' | translate }}</th>
              <th scope="col" class="sum">{{ 'paymentCentre.invoiceCount' | translate }}</th>
              <th scope="col" class="sum">{{ 'paymentCentre.totalPaid' | translate }}</th>
              <th scope="col" class="sum">{{ 'paymentCentre.transFees' | translate }}</th>
              <th scope="col" class="sum">{{ 'paymentCentre.clubIncome' | translate }}</th>
            </tr>
          </thead>
          <tbody>
            @for (row of rows(); track $index) {
              <tr>
                <th scope="row">
                  @if (row.key) {
                    {{ 'paymentCentre.kinds.' + row.key | translate }}
                  }
                  @if (row.eventType; as type) {
                    ·
                    {{
                      'manageClub.paymentsCenter.matchFeesTicketsSearches.' + eventTypeKeys[type] + 'Report'
                        | translate
                    }}
                  }
                  <span class="soft">{{ row.season }}</span>
                </th>
                <td class="sum">{{ row.items }}</td>
                <td class="sum">{{ row.amount | money: currency() }}</td>
                <td class="sum">{{ row.fee | money: currency() }}</td>
                <td class="sum">{{ row.net | money: currency() }}</td>
              </tr>
            }
          </tbody>
        </table>
      </div>
    </ion-content>
  `,
  styles: `
    .list {
      overflow-x: auto;
    }
    thead th {
      white-space: normal;
      vertical-align: bottom;
    }
    tbody th {
      color: var(--ink);
      font: var(--text-small);
      text-align: start;
    }
    tbody th .soft {
      display: block;
    }
  `,
})
export class KindTotalsPage extends ModalScreen<void> {
  private readonly products = inject(ClubProductsService);

  readonly totals = input.required<ProductTypeTotals[]>();
  readonly types = input.required<ProductTypeRecord[]>();
  readonly currency = input.required<string>();

  /**
   * Maps an event type to the middle part of a translation key: 'Fixture' becomes 'matchFee', and
   * the template adds 'Report' to get 'matchFeeReport'. A new event type needs an entry here and a
   * matching translation.
   */
  protected readonly eventTypeKeys = { Fixture: 'matchFee', Training: 'training', Social: 'social' } as const;
  /**
   * Starts loading when the modal is created. The loader reads no signals as parameters, so it
   * doesn't run again when the inputs change.
   */
  private readonly seasons = resource({
    loader: () => this.products.getAllClubSeasons({ remembered: true }),
  });
  protected readonly rows = computed(() => {
    // Checking hasValue() first matters, because value() throws if loading has failed. In that
    // case, as during loading, the list is empty and the table still shows its sums.
    const seasons = (this.seasons.hasValue() && this.seasons.value()) || [];
    // Keeps the number and order of the totals and only adds two labels. If no product type has
    // the same id, the key is undefined and the template leaves the name out. If no season
    // matches, the title is an empty string. A total with clubSeasonId 7, for example, gets the
    // title of the season whose clubSeasonId is 7.
    return this.totals().map((row) => ({
      ...row,
      key: this.types().find((type) => type.stripeProductTypeId === row.stripeProductTypeId)?.key,
      season: seasons.find(({ clubSeasonId }) => clubSeasonId === row.clubSeasonId)?.title ?? '',
    }));
  });
}
