/*
 * Wraps the pass details in a modal with a title and hands its inputs on to them. It loads nothing
 * itself, so whoever opens it has to supply the complete product.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { PassDetailsComponent } from '../components/pass-details.component';

/** Shows a pass in a modal. */
@Component({
  selector: 'app-pass-view',
  imports: [ionic, ModalHeadComponent, PassDetailsComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'pass.title' | translate" />
    <ion-content>
      <app-pass-details
        [pass]="pass()"
        [previewFromProducts]="!!previewFromProducts()"
        [eventUsersNotPaid]="eventUsersNotPaid()"
      />
    </ion-content>
  `,
})
export class PassViewComponent extends ModalScreen<void> {
  readonly pass = input.required<Product>();
  /**
   * May be left out: the template turns undefined into false.
   */
  readonly previewFromProducts = input<boolean>();
  /**
   * Passed on unchanged, so the details component also receives undefined if the opener sets
   * nothing.
   */
  readonly eventUsersNotPaid = input<readonly number[]>();
  readonly isFromNewsfeedPromo = input<boolean>();
}
