/*
 * Turns the display options of a product into one on/off value per place and writes them back on
 * confirmation. The toggles change only the `options` signal, while `localProduct` keeps the state
 * from when the page was created. `submitInfo` combines the two, publishes the product through
 * `forms.fullProduct` and leaves the page, and `hasChanges` compares them.
 */
import { Component, computed, input, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { EditorStep } from './editor-step';

/**
 * Both the type and the loops below derive from this list, so a place added here is also loaded,
 * saved and compared. It gets a toggle only if `offeredPlaces` names it too.
 */
const promotionPlaces = ['paymentPage', 'checkout', 'newsfeed', 'membershipOptions', 'brivelshop'] as const;
type PromotionPlace = (typeof promotionPlaces)[number];

/** The page of the product editor that sets where members see the product. */
@Component({
  selector: 'app-promote-product',
  imports: [ionic, ExplainComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header title="productEditor.promotion" (back)="back()" />
    <ion-content>
      <h2>{{ 'productEditor.displayOptions' | translate }}</h2>
      <ion-list>
        @for (place of offeredPlaces(); track place) {
          <ion-item>
            <ion-toggle
              [checked]="options()[place]"
              (ionChange)="toggleValue(place, $event.detail.checked)"
              >{{ 'productEditor.places.' + place | translate }}</ion-toggle
            >
            <app-explain slot="end" [about]="place" />
          </ion-item>
        }
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="submitInfo()">{{
          'productEditor.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: './product-steps.css',
})
export class PromoteProductComponent extends EditorStep {
  readonly isInPass = input(false);

  private readonly localProduct = { ...this.forms.fullProduct.value } as Product;
  /**
   * A missing option becomes false, so each place has a definite value.
   */
  protected readonly options = signal(
    Object.fromEntries(
      promotionPlaces.map((place) => [place, !!this.localProduct.displayOptions?.[place]]),
    ) as Record<PromotionPlace, boolean>,
  );
  /**
   * Limits only which toggles are shown. Places that aren't offered keep their loaded value in
   * `options` and still count when saving.
   */
  protected readonly offeredPlaces = computed<PromotionPlace[]>(() =>
    this.isInPass() ? ['newsfeed', 'membershipOptions'] : ['paymentPage', 'checkout', 'newsfeed'],
  );

  protected toggleValue(place: PromotionPlace, isOn: boolean): void {
    this.options.update((options) => ({ ...options, [place]: isOn }));
  }

  protected async submitInfo(): Promise<void> {
    const displayOptions = { ...this.localProduct.displayOptions };
    // If one place is on, all places are written, the others as false. If none is on, their keys
    // are removed. With only `checkout` on, five keys are stored, and turning it off removes all
    // five.
    const isPromotedAnywhere = promotionPlaces.some((place) => this.options()[place]);
    for (const place of promotionPlaces) {
      if (isPromotedAnywhere) {
        displayOptions[place] = this.options()[place];
      } else {
        delete displayOptions[place];
      }
    }
    // Other display options, such as `joinOnPurchase`, keep the object alive. Without them it
    // becomes null.
    const hasDisplayOptions = Object.keys(displayOptions).length > 0;
    this.forms.fullProduct.next({
      ...this.localProduct,
      displayOptions: hasDisplayOptions ? displayOptions : null,
    });
    await this.stack.pop();
  }

  /**
   * A missing option equals false here, so turning a toggle on and off again is no change.
   */
  protected hasChanges(): boolean {
    const { displayOptions } = this.localProduct;
    return promotionPlaces.some((place) => this.options()[place] !== !!displayOptions?.[place]);
  }
}
