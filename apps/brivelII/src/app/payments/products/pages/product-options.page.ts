import { Component, computed, inject, input, resource } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../data/club-products.service';
import type { ProductChoice } from '../products.screens';

/** The menu of a season and its products. Closes with the selected entry. */
@Component({
  selector: 'app-product-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option[0]) {
          <ion-item button [detail]="false" (click)="close(option[0])">
            <ion-icon slot="start" aria-hidden="true" [name]="option[1]" />
            <ion-label>{{ 'clubProducts.menu.' + option[0] | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class ProductOptionsComponent extends ModalScreen<ProductChoice> {
  private readonly cps = inject(ClubProductsService);

  readonly seasonCount = input.required<number>();
  readonly showDeferred = input.required<boolean>();

  private readonly concessions = resource({ loader: () => this.cps.getStripeConcessions() });
  protected readonly options = computed(() => {
    const hasConcessions = this.concessions.hasValue() && !!this.concessions.value();
    const all: [ProductChoice, string, boolean][] = [
      ['createNewSeason', 'add-outline', true],
      ['editSeason', 'create-outline', this.seasonCount() > 0],
      ['editConcessionList', 'pricetag-outline', hasConcessions],
      ['copyProducts', 'copy-outline', this.seasonCount() > 1],
      ['download', 'download-outline', true],
      ['archiveSeason', 'archive-outline', this.seasonCount() > 0],
      ['setDeferredLimits', 'hourglass-outline', this.showDeferred()],
    ];
    return all.filter(([, , isShown]) => isShown);
  });
}
