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
      @if (skipped(); as skipped) {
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
          [value]="chosen()"
          (ionChange)="chosen.set($event.detail.value)"
        >
          @for (season of others(); track season.clubSeasonId) {
            <ion-select-option [value]="season"
              >{{ season.title }}
              {{ season.archived > 0 ? ('paymentCentre.archived' | translate) : '' }}</ion-select-option
            >
          }
        </ion-select>
        @if (chosen(); as season) {
          @if (count(); as count) {
            <p>
              {{ 'copyProducts.ready' | translate: { count, from: season.title, to: currentSeason().title } }}
            </p>
          } @else {
            <app-loading-state
              [value]="products"
              emptyTitle="copyProducts.nothing"
              (retry)="products.reload()"
            />
          }
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (skipped()) {
          <ion-button expand="block" (click)="close('reload')">{{
            'productEditor.done' | translate
          }}</ion-button>
        } @else {
          <ion-button expand="block" [disabled]="!count() || copy.running()" (click)="copy.run()">{{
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
  private readonly cps = inject(ClubProductsService);

  readonly currentSeason = input.required<ClubSeason>();
  readonly seasons = input.required<ClubSeason[]>();

  /** Selects the previous season at first. */
  protected readonly chosen = linkedSignal<ClubSeason | undefined>(
    () =>
      this.others()
        .filter(({ startTimestamp }) => startTimestamp < this.currentSeason().startTimestamp)
        .sort((a, b) => b.startTimestamp - a.startTimestamp)[0],
  );
  protected readonly skipped = signal<Product[] | undefined>(undefined);
  protected readonly others = computed(() =>
    this.seasons().filter(({ clubSeasonId }) => clubSeasonId !== this.currentSeason().clubSeasonId),
  );
  protected readonly products = resource({
    params: shallowEqualComputed(() => this.chosen()),
    loader: ({ params: { clubSeasonId } }) => this.cps.getProducts(clubSeasonId),
  });
  protected readonly count = computed(() =>
    this.products.hasValue() ? (this.products.value() || []).length : 0,
  );

  protected readonly copy = new Task(async () => {
    const from = this.chosen()?.clubSeasonId;
    const skipped = from && (await this.cps.copyProducts(from, this.currentSeason().clubSeasonId));
    if (skipped) {
      this.skipped.set(skipped);
    }
  });

  protected override resultOnDismiss(): 'reload' | undefined {
    return this.skipped() && 'reload';
  }
}
