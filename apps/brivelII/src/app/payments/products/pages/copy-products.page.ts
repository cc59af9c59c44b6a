/*
 * Copies the products of a chosen season into the current one and then shows which products were
 * skipped. `selectedSeason` starts with a suggestion and drives `productsResource`, whose count
 * decides whether copying is possible. Once the copy succeeds, `skippedProducts` is set, which
 * switches the template from the form to the result. From then on, the modal reports "reload"
 * however it is closed.
 */
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../data/club-products.service';

/** Copies the products of another season to this one. Closes with "reload" when that is done. */
@Component({
  selector: 'app-copy-products',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'copyProducts.title' | translate" />
    <ion-content>
      @if (skippedProducts(); as skipped) {
        <h2>{{ 'copyProducts.complete' | translate }}</h2>
        <p role="status">
          {{
            (skipped.length ? 'copyProducts.skipped' : 'copyProducts.all')
              | translate: { count: skipped.length }
          }}
        </p>
        @if (skipped.length) {
          <ion-list>
            @for (product of skipped; track product.stripeProductId) {
              <ion-item>
                <ion-label>{{ product.title }}</ion-label>
              </ion-item>
            }
          </ion-list>
        }
      } @else {
        <p>{{ 'copyProducts.explain' | translate }}</p>
        <p class="soft">{{ 'copyProducts.conflicts' | translate }}</p>
        <ion-select
          labelPlacement="stacked"
          interface="popover"
          [label]="'copyProducts.from' | translate"
          [placeholder]="'productEditor.pleaseSelect' | translate"
          [value]="selectedSeason()"
          (ionChange)="selectedSeason.set($event.detail.value)"
        >
          @for (season of otherSeasons(); track season.clubSeasonId) {
            <ion-select-option [value]="season"
              >{{ season.title }}
              {{ season.archived > 0 ? ('paymentCentre.archived' | translate) : '' }}</ion-select-option
            >
          }
        </ion-select>
        @if (selectedSeason(); as season) {
          @if (productCount(); as count) {
            <p>
              {{ 'copyProducts.ready' | translate: { count, from: season.title, to: currentSeason().title } }}
            </p>
          } @else {
            <app-loading-state
              [value]="productsResource"
              emptyTitle="copyProducts.nothing"
              (retry)="productsResource.reload()"
            />
          }
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (skippedProducts()) {
          <ion-button expand="block" (click)="close('reload')">{{
            'productEditor.done' | translate
          }}</ion-button>
        } @else {
          <ion-button expand="block" [disabled]="!productCount() || copy.running()" (click)="copy.run()">{{
            'copyProducts.copy' | translate
          }}</ion-button>
          <ion-button expand="block" fill="clear" (click)="close()">{{ 'Cancel' | translate }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: './product-steps.css',
})
export class CopyProductsModalComponent extends ModalScreen<'reload'> {
  private readonly products = inject(ClubProductsService);

  readonly currentSeason = input.required<ClubSeason>();
  readonly seasons = input.required<ClubSeason[]>();

  /** Selects the previous season at first. */
  protected readonly selectedSeason = linkedSignal<ClubSeason | undefined>(() => {
    const { startTimestamp } = this.currentSeason();
    // With a current season that starts at 300 and others at 100, 200 and 400, the seasons at 100
    // and 200 remain, and the one at 200 is selected. If no season is earlier, nothing is selected
    // and the user has to choose. A change of the inputs replaces the user's choice with a new
    // suggestion.
    const earlierSeasons = this.otherSeasons().filter((season) => season.startTimestamp < startTimestamp);
    // `sort` changes the array it works on. That is fine for the new array from `filter`, but it
    // must not be done to the list of `otherSeasons` itself.
    const [previousSeason] = earlierSeasons.sort(
      (season, otherSeason) => otherSeason.startTimestamp - season.startTimestamp,
    );
    return previousSeason;
  });
  /**
   * Undefined means that nothing has been copied yet. An empty list means that all products were
   * copied, and because it is truthy the template shows the result for it too.
   */
  protected readonly skippedProducts = signal<Product[] | undefined>(undefined);
  /**
   * Leaves out the season that receives the products, so it can't be copied into itself.
   * `selectedSeason` above may use this signal before its declaration because its function runs
   * only when it is first read.
   */
  protected readonly otherSeasons = computed(() =>
    this.seasons().filter(({ clubSeasonId }) => clubSeasonId !== this.currentSeason().clubSeasonId),
  );
  /**
   * Stays idle while no season is selected, since the params are then undefined. The loader can
   * therefore rely on a season.
   */
  protected readonly productsResource = resource({
    params: shallowEqualComputed(() => this.selectedSeason()),
    loader: ({ params: { clubSeasonId } }) => this.products.getProducts(clubSeasonId),
  });
  /**
   * The count is 0 while loading, after a failure and for a season without products. The copy
   * button is disabled in each case, and the loading state tells the user which one it is.
   */
  protected readonly productCount = computed(() =>
    this.productsResource.hasValue() ? (this.productsResource.value() || []).length : 0,
  );

  /**
   * The button is disabled while `copy.running()` is true, so a second click can't start another
   * copy.
   */
  protected readonly copy = new Task(async () => {
    const sourceSeason = this.selectedSeason();
    if (!sourceSeason) return;

    const { clubSeasonId } = this.currentSeason();
    const skippedProducts = await this.products.copyProducts(sourceSeason.clubSeasonId, clubSeasonId);
    // A falsy answer leaves the form open with the same selection, so the user can try again. An
    // empty list passes this check.
    if (skippedProducts) {
      this.skippedProducts.set(skippedProducts);
    }
  });

  protected override resultOnDismiss(): 'reload' | undefined {
    // Covers closing the modal without the "Done" button. The season already has new products
    // then, so the opener still has to load them. Before the copy there is no result.
    const areProductsCopied = !!this.skippedProducts();
    return areProductsCopied ? 'reload' : undefined;
  }
}
