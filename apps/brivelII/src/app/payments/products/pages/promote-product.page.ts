import { Component, computed, input, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { EditorStep } from './editor-step';

const places = ['paymentPage', 'checkout', 'newsfeed', 'membershipOptions', 'brivelshop'] as const;
type Place = (typeof places)[number];

/** The page of the product editor that sets where members see the product. */
@Component({
  selector: 'app-promote-product',
  imports: [ionic, ExplainComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header title="productEditor.promotion" (back)="back()" />
    <ion-content>
      <h2>{{ 'productEditor.displayOptions' | translate }}</h2>
      <ion-list>
        @for (place of offered(); track place) {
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
  protected readonly options = signal(
    Object.fromEntries(places.map((place) => [place, !!this.localProduct.displayOptions?.[place]])) as Record<
      Place,
      boolean
    >,
  );
  protected readonly offered = computed<Place[]>(() =>
    this.isInPass() ? ['newsfeed', 'membershipOptions'] : ['paymentPage', 'checkout', 'newsfeed'],
  );

  protected toggleValue(place: Place, isOn: boolean): void {
    this.options.update((options) => ({ ...options, [place]: isOn }));
  }

  protected async submitInfo(): Promise<void> {
    const displayOptions = { ...this.localProduct.displayOptions };
    const isAnywhere = places.some((place) => this.options()[place]);
    for (const place of places) {
      if (isAnywhere) {
        displayOptions[place] = this.options()[place];
      } else {
        delete displayOptions[place];
      }
    }
    this.forms.fullProduct.next({
      ...this.localProduct,
      displayOptions: Object.keys(displayOptions).length ? displayOptions : null,
    });
    await this.stack.pop();
  }

  protected hasChanges(): boolean {
    return places.some((place) => this.options()[place] !== !!this.localProduct.displayOptions?.[place]);
  }
}
