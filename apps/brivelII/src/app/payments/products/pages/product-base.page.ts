import { Component, computed, inject, input, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { IonNav } from '@ionic/angular/ion-nav';
import { ProductFormService } from '../data/product-form.service';
import type { ProductInput } from '../products.screens';
import { ManageProductPage } from './manage-product.page';

/** The editor of a product and the pages that it opens: a page of its own, or over others. */
@Component({
  selector: 'app-product-base',
  imports: [ionic],
  template: '<ion-nav class="productBase" [root]="rootPage" [rootParams]="rootParams()" />',
})
export class ProductBaseComponent extends ModalScreen<Product> {
  /** The id of a product, or what kind of product to make. */
  readonly productInput = input<string | ProductInput>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input<boolean>();

  private readonly forms = inject(ProductFormService);
  private readonly stack = viewChild.required(IonNav);

  protected readonly rootPage = ManageProductPage;
  protected readonly rootParams = computed(() => ({
    productInput: this.productInput(),
    event: this.event(),
    fromFixture: !!this.fromFixture(),
  }));

  /** A way back leads through the editor's own pages first. */
  override async mayLeave(): Promise<boolean> {
    if (!(await this.stack().canGoBack())) return this.forms.mayDiscard();
    await (this.forms.stepBack?.() ?? this.stack().pop());
    return false;
  }

  canDeactivate(): Promise<boolean> {
    return this.mayLeave();
  }
}
