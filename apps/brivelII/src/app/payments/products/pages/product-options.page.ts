/*
 * Builds the menu of actions for a season and closes with the name of the tapped entry. The
 * entries depend on the number of seasons, on a flag for deferred limits and on a request for
 * concessions that the menu makes itself. Because the list is computed, the concession entry can
 * appear after the menu has opened.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../data/club-products.service';
import type { SeasonMenuChoice } from '../products.screens';

/** The menu of a season and its products. Closes with the selected entry. */
@Component({
  selector: 'app-product-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option.name) {
          <ion-item button [detail]="false" (click)="close(option.name)">
            <ion-icon slot="start" aria-hidden="true" [name]="option.icon" />
            <ion-label>{{ 'clubProducts.menu.' + option.name | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class ProductOptionsComponent extends ModalScreen<SeasonMenuChoice> {
  private readonly products = inject(ClubProductsService);

  readonly seasonCount = input.required<number>();
  readonly showDeferred = input.required<boolean>();

  private readonly concessions = resource({ loader: () => this.products.getStripeConcessions() });
  /** The entries of the menu: the name of each, and its icon. */
  protected readonly options = computed(() => {
    const hasSeason = this.seasonCount() > 0;
    const hasSeveralSeasons = this.seasonCount() > 1;
    // False while the request runs and after it has failed, so the entry stays hidden until there
    // is an answer.
    const hasConcessions = this.concessions.hasValue() && !!this.concessions.value();
    // The order here is the order on screen. Each name is the result of the menu, the track key
    // and the end of the translation key, so it must be unique and have a text.
    const allOptions: { name: SeasonMenuChoice; icon: string; isShown: boolean }[] = [
      { name: 'createNewSeason', icon: 'add-outline', isShown: true },
      { name: 'editSeason', icon: 'create-outline', isShown: hasSeason },
      { name: 'editConcessionList', icon: 'pricetag-outline', isShown: hasConcessions },
      { name: 'copyProducts', icon: 'copy-outline', isShown: hasSeveralSeasons },
      { name: 'download', icon: 'download-outline', isShown: true },
      { name: 'archiveSeason', icon: 'archive-outline', isShown: hasSeason },
      { name: 'setDeferredLimits', icon: 'hourglass-outline', isShown: this.showDeferred() },
    ];
    // With one season, copying products is left out but editing and archiving stay. With none,
    // creating and downloading are the only entries that don't depend on the other two flags.
    return allOptions.filter(({ isShown }) => isShown);
  });
}
