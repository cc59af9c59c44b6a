/*
 * Loads one product by the id in its input and shows it with the pass details component. The
 * request waits until a club is present and runs again when the id changes. Until there is a
 * product, the loading component receives the resource and offers a retry.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { TranslatePipe } from '@ngx-translate/core';
import { PassDetailsComponent } from '../components/pass-details.component';
import { ClubProductsService } from '../data/club-products.service';

/** Shows a pass on a page of its own, for example from the user's payments. */
@Component({
  selector: 'app-pass-page',
  imports: [ionic, LoadingStateComponent, PassDetailsComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [title]="'pass.title' | translate"
        [backButton]="true"
        [defaultHref]="'/app/payments'"
      />
    </ion-header>
    <ion-content>
      @if (pass(); as pass) {
        <app-pass-details [pass]="pass" />
      } @else {
        <app-loading-state
          [value]="passResource"
          emptyTitle="productEditor.notThere"
          (retry)="passResource.reload()"
        />
      }
    </ion-content>
  `,
})
export class PassPage {
  private readonly products = inject(ClubProductsService);

  /**
   * `requireSync` makes Angular throw unless `currentClub` emits at once on subscription, so
   * `club()` is never undefined here.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  readonly stripeProductId = input.required<string>();

  /**
   * Undefined params keep the resource idle, so the loader isn't called without a club.
   */
  protected readonly passResource = resource({
    params: shallowEqualComputed(() => (this.club().club ? this.stripeProductId() : undefined)),
    // The service takes a list of ids, and the id input is text, hence the conversion and the
    // array.
    loader: ({ params: id }) => this.products.getStripeProduct([Number(id)]),
  });
  protected readonly pass = computed(() => {
    // `hasValue()` comes first because reading `value()` of a failed resource throws.
    const products = this.passResource.hasValue() ? this.passResource.value() : undefined;
    // The fallback covers a falsy answer as well as no answer, since neither can be destructured.
    // An empty list leaves `pass` undefined too.
    const [pass] = products || [];
    return pass;
  });
}
